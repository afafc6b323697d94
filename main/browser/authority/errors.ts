export type IssueDenialReason = 'closed' | 'credential' | 'invalid' | 'capacity'
export type DenialReason =
  | 'credential'
  | 'closed'
  | 'expired'
  | 'scope'
  | 'replay'
  | 'concurrency'
  | 'exhausted'
export type LeaseAbortReason = 'expired' | 'revoked' | 'app_close'

export class BrowserCapabilityIssueDenied extends Error {
  override readonly name = 'BrowserCapabilityIssueDenied'
  readonly reason: IssueDenialReason

  constructor(reason: IssueDenialReason) {
    super('browser capability issuance denied')
    this.reason = reason
  }
}

/** The use of a capability is refused. */
export class BrowserCapabilityDenied extends Error {
  override readonly name = 'BrowserCapabilityDenied'
  readonly reason: DenialReason

  constructor(reason: DenialReason) {
    super('browser capability denied')
    this.reason = reason
  }
}

/** A lease may not note this session for its page. */
export class BrowserCapabilityStateDenied extends Error {
  override readonly name = 'BrowserCapabilityStateDenied'

  constructor() {
    super('browser capability state transition denied')
  }
}

/** Why the signal of a lease was aborted. */
export class BrowserCapabilityLeaseAbort extends Error {
  override readonly name = 'BrowserCapabilityLeaseAbort'
  readonly reason: LeaseAbortReason

  constructor(reason: LeaseAbortReason) {
    super('browser capability lease aborted')
    this.reason = reason
  }
}

/** Whether the agent showed nothing that counts, or asked for something that is not its own. */
export const denialFor = ({ reason }: BrowserCapabilityDenied): 'unauthorized' | 'forbidden' =>
  reason === 'credential' || reason === 'expired' || reason === 'closed' ? 'unauthorized' : 'forbidden'
