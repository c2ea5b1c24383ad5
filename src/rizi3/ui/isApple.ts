/** Whether shortcuts have the Command key in place of Ctrl. */
export const isApple = (platform: string = navigator.platform) => /Mac|iPhone|iPad/.test(platform)
