/** Small young generations: terminal output is mostly short-lived, and twenty busy seats need 90 MB less. */
export const NODE_OPTIONS = ['--max-semi-space-size=8'] as const
