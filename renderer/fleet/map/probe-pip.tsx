import type { RouteStatus } from './links.ts'
import css from './probe-pip.module.css'

/** A small light that tells how the route to a machine is. */
export function ProbePip({ route, title }: { route: RouteStatus; title?: string | undefined }) {
  return <i className={css.pip} data-probe={route} title={title} />
}
