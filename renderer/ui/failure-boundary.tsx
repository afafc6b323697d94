import { Component } from 'react'
import type { ReactNode } from 'react'
import { messageOf } from '../../shared/message-of.ts'
import { Button } from './button.tsx'
import css from './failure-boundary.module.css'

interface Props {
  /** What failed, as the operator knows it. */
  name: string
  /** For what can be put away. */
  onClose?: () => void
  /** Where the part had no room of its own: the message lies over what is there. */
  floats?: boolean
  children?: ReactNode
}

/** Keeps a fault in one part of the page from taking the rest with it. */
export class FailureBoundary extends Component<Props, { readonly error?: unknown }> {
  override state: { readonly error?: unknown } = {}

  static getDerivedStateFromError(error: unknown) {
    return { error: error ?? 'unknown' }
  }

  override render() {
    const { error } = this.state
    if (error === undefined) return this.props.children
    return (
      <div role="alert" className={css.failure} data-floats={this.props.floats}>
        <p>The {this.props.name} stopped working. The rest of the page goes on.</p>
        <small>{messageOf(error)}</small>
        <Button onClick={() => this.setState({ error: undefined })}>Try again</Button>
        {this.props.onClose && <Button onClick={this.props.onClose}>Close</Button>}
      </div>
    )
  }
}
