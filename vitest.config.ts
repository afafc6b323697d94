import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    // Many tests start real browsers, shells and agents, also on machines that are slow and have other things to do.
    testTimeout: 600_000,
    hookTimeout: 600_000,
    expect: { poll: { timeout: 60_000 } },
    setupFiles: ['test/harness/home.ts', 'test/harness/patience.ts'],
    // Such a machine may be late for once; a fault shows again. Who works on the tests wants to see both.
    retry: process.env.CI ? 1 : 0,
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{shared,bridge,main,renderer,platform,cli,scripts}/**/*.test.{ts,tsx}'],
          maxWorkers: 5,
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          include: ['test/**/*.e2e.ts'],
          maxWorkers: 3,
          // After the unit tests, when both run.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
