import { createCanvas, deleteCanvas, openCanvas } from '../app/navigation.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { EmptyField } from './empty-field.tsx'
import { TopBar } from './top-bar.tsx'

/** The bar across the window, and what is said over a field that shows nothing. */
export const stationBar: PageSubsystem = {
  name: 'station bar',
  places: {
    top: () => <TopBar onOpen={openCanvas} onCreate={createCanvas} onDelete={deleteCanvas} />,
    onField: EmptyField,
  },
}
