import.meta.hot?.on('hot-styles', ({ before, after }: { before: string; after: string }) => {
  const shadowRoots = [...document.querySelectorAll('*')].flatMap(({ shadowRoot }) => shadowRoot ?? [])
  for (const sheet of [document, ...shadowRoots].flatMap(root => [...root.querySelectorAll('style')])) {
    if (sheet.textContent?.includes(before))
      sheet.textContent = sheet.textContent.replace(before, () => after)
  }
})
