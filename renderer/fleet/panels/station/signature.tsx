/*
 * Lets the operator choose the colour and silhouette of an enrolled machine. The current look is
 * worked out from the host on each render and not kept here; a press hands the new appearance to
 * setFleetAppearance, and failures go to the owner through onError.
 */
import { WandSparkles } from 'lucide-react'
import type { RemoteHost } from '../../../../shared/ipc/records/hosts.ts'
import { activateOnPointerUp } from '../../activate.ts'
import { setFleetAppearance } from '../../appearance.ts'
import {
  FLEET_COLORS,
  FLEET_MACHINE_CATALOG,
  fleetMachineColor,
  fleetMachineLabel,
  hostColor,
  isFleetMachineModel,
  resolveFleetMachineModel,
} from '../../catalog.ts'
import { MachinePicture } from '../../machines/machine-picture.tsx'
import { DetailSection } from '../detail-parts.tsx'
import swatches from '../../../ui/swatches.module.css'
import css from './signature.module.css'

/** How a machine looks on the map. */
export function Signature({ host, onError }: { host: RemoteHost; onError: (message: string) => void }) {
  const { color: ownColor, glyph } = host.appearance ?? {}
  const model = resolveFleetMachineModel(host)
  const color = hostColor(host, fleetMachineColor(model))
  // Asks about the stored glyph and not the resolved model, which is there in either case. A glyph
  // the catalog does not know counts as automatic too.
  const isAutomatic = !isFleetMachineModel(glyph)
  // Returns the props that make a button apply this appearance. Colour and glyph travel together
  // in one object, so each button also passes on the half it does not change; a swatch that left
  // out the glyph would hand over a look without the chosen silhouette.
  const choose = (appearance: NonNullable<RemoteHost['appearance']>) =>
    activateOnPointerUp(() => {
      // Clears the last message before the new attempt, which may report one of its own.
      onError('')
      setFleetAppearance(host, appearance, onError)
    })
  // Holds only a colour the host has of its own. The displayed colour may come from the model, and
  // passing that on would fix it as a choice when only a silhouette was picked. Without an own
  // colour, Automatic hands over an empty appearance.
  const chosenColor = ownColor ? { color: ownColor } : {}
  return (
    <DetailSection title="Machine signature">
      <div role="group" aria-label="Machine color" className={swatches.swatches}>
        {FLEET_COLORS.map((swatch) => (
          <button
            key={swatch}
            type="button"
            aria-label={`Set machine color ${swatch}`}
            aria-pressed={swatch.toLowerCase() === color.toLowerCase()}
            style={{ color: swatch }}
            {...choose({ color: swatch, ...(glyph && { glyph }) })}
          />
        ))}
      </div>
      <h4 className={css.heading}>
        {isAutomatic ? 'Automatic silhouette' : 'Custom silhouette'} <span>{fleetMachineLabel(model)}</span>
      </h4>
      <div role="group" aria-label="Machine silhouette" className={css.silhouettes} style={{ color }}>
        <button
          type="button"
          aria-label="Automatically choose machine silhouette"
          title="Automatic"
          aria-pressed={isAutomatic}
          {...choose(chosenColor)}
        >
          <WandSparkles aria-hidden="true" />
          <span>Automatic</span>
        </button>
        {FLEET_MACHINE_CATALOG.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            aria-label={`Use ${label} silhouette`}
            title={label}
            aria-pressed={id === glyph}
            {...choose({ ...chosenColor, glyph: id })}
          >
            <MachinePicture model={id} color={color} />
            <span>{label}</span>
          </button>
        ))}
      </div>
    </DetailSection>
  )
}
