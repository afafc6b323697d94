import { useStore } from 'zustand'
import { kernel$ } from '../app/kernel.ts'
import css from './kernel-status.module.css'

/** A factory that cannot tell which regions are armed. It stays until the kernel can. */
export function KernelStatus() {
  const fault = useStore(kernel$, (kernel) => kernel.fault)
  if (!fault) return null
  return (
    <div role="alert" className={css.banner}>
      <span>kernel · arming fault</span>
      <p>{fault}</p>
    </div>
  )
}
