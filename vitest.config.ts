import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { launchOptions } from './scripts/browser.mjs'
import { shared } from './vite.config.ts'

const { SEED = 1, RUNS, CI } = process.env

/** A busy build machine can keep a page waiting for longer than any time-out: there, one more try decides. */
const retry = CI ? 1 : 0

/**
 * Three kinds of tests, told apart by their names:
 * - `*.test.ts`: plain logic, in Node;
 * - `*.browser.test.ts(x)`: what a person does on one page, inside the real browser;
 * - `*.host.test.ts`: whole pages in the development host, driven from outside: two windows, phones, lost links.
 */
export default defineConfig({
  ...shared,
  test: {
    silent: 'passed-only',
    // These only end what hangs: on a busy machine whole pages and random histories take their time.
    testTimeout: RUNS ? 3_600_000 : 120_000,
    hookTimeout: 120_000,
    provide: { random: { seed: Number(SEED), runs: RUNS ? Number(RUNS) : undefined } },
    expect: { poll: { timeout: 10_000 } },
    // One project after the other: each test of the last two keeps a whole browser busy, and where too many of them
    // share the machine, everything takes longer and nothing ends sooner.
    projects: [
      {
        extends: true,
        test: {
          name: 'plain',
          include: ['**/*.test.ts'],
          exclude: ['**/*.{browser,host}.test.ts', '**/node_modules/**'],
        },
      },
      {
        extends: true,
        cacheDir: '.cache/browser-tests',
        test: {
          name: 'browser',
          include: ['**/*.browser.test.{ts,tsx}'],
          retry,
          sequence: { groupOrder: 1 },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: launchOptions() }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        extends: true,
        test: {
          name: 'host',
          include: ['**/*.host.test.ts'],
          sequence: { groupOrder: 2 },
          maxWorkers: '50%',
          // As long as a page may take for what Playwright waits for.
          expect: { poll: { timeout: 60_000 } },
          retry,
          globalSetup: './devhost/testing/startForTests.ts',
        },
      },
    ],
  },
})
