import type { LaunchOptions } from 'playwright'

export function findBrowser(): string | undefined
export function browserStarts(): Promise<boolean>
export function launchOptions(): LaunchOptions
