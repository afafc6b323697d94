const PACKAGED_SANDBOX_DISABLING_SWITCHES = [
  'no-sandbox',
  'disable-gpu-sandbox',
  'disable-namespace-sandbox',
  'disable-seccomp-filter-sandbox',
  'disable-setuid-sandbox',
  'no-zygote-sandbox',
] as const

/** An installed application never runs its pages without their sandbox, whoever asks for it. */
export function findPackagedSandboxDisablingSwitch(options: {
  readonly packaged: boolean
  readonly hasSwitch: (name: string) => boolean
}): string | undefined {
  return options.packaged ? PACKAGED_SANDBOX_DISABLING_SWITCHES.find(options.hasSwitch) : undefined
}
