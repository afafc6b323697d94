import { useEffect } from 'react'
import { keepTypedEdit } from './document/document.ts'

/**
 * For every field whose text belongs to the canvas and is no edit yet. `save` puts it there, and does nothing else:
 * should the page die, then the next one finds the text as if the field had been left. Nothing: all is as it was.
 */
export function useTypedEdit(save: (() => void) | undefined): void {
  useEffect(() => {
    if (!save) return
    keepTypedEdit(save)
    return () => keepTypedEdit(undefined)
  })
}
