/*
 * Draws one machine as a toggle button, with its model's picture area on top and its name, place
 * and signal as text below. All it shows comes in through the data prop, and it keeps no state of
 * its own. Being wrapped in memo, it renders again only when id or data is a different value, so
 * data must be replaced and not changed in place.
 */
import { memo, useId } from 'react'
import type { CSSProperties } from 'react'
import { MachinePicture } from '../machines/machine-picture.tsx'
import css from './machine-card.module.css'
import { ProbePip } from './probe-pip.tsx'
import { machineLabel } from './fleet-nodes.ts'
import type { MachineCardData } from './fleet-nodes.ts'

/** A machine on the map. Its moving model is drawn on a sheet above; a still picture stands in for it. */
export const MachineCard = memo(function MachineCard({ id, data }: { id: string; data: MachineCardData }) {
  // Without capabilities the empty default leaves out the tags. With five of them the card shows
  // the first three, while the label of the group still names all five.
  const {
    kind,
    model,
    color,
    isSelected,
    name,
    title,
    place,
    needsPicture,
    signal,
    route,
    routeTitle,
    isIncomplete,
    capabilities = [],
  } = data
  // Differs for each card, so aria-labelledby finds the hidden name of this card and not that of
  // another.
  const nameId = useId()
  return (
    <button
      type="button"
      data-machine={id}
      data-kind={kind}
      aria-labelledby={nameId}
      aria-pressed={isSelected}
      className={css.card}
      style={{ '--machine': color } as CSSProperties}
    >
      {/* Not as a label of the button, which would show it as a tooltip. */}
      <span id={nameId} hidden>
        {name}
      </span>
      <span role="img" aria-label={machineLabel(model)} className={css.view}>
        {needsPicture && <MachinePicture model={model} color={color} />}
        {route && (
          <span className={css.pip}>
            <ProbePip route={route} title={routeTitle} />
          </span>
        )}
      </span>
      <span className={css.text}>
        <strong>{title}</strong>
        <small>{place}</small>
        <em data-probe={kind === 'station' ? (isIncomplete ? 'incomplete' : route) : undefined}>{signal}</em>
        {capabilities.length > 0 && (
          <span className={css.tags} aria-label={`Capabilities: ${capabilities.join(', ')}`}>
            {capabilities.slice(0, 3).map((capability) => (
              <b key={capability}>{capability}</b>
            ))}
          </span>
        )}
      </span>
    </button>
  )
})
