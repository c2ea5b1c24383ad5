document.getElementById('root')?.replaceChildren()
