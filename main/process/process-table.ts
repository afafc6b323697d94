/*
 * Chooses the process table once, at load, by platform.
 */
import { darwinTable } from './darwin-table.ts'
import { procTable } from './proc-table.ts'
import type { ProcessTable } from './process-row.ts'
import { psTable } from './ps-table.ts'

const tables: { readonly [platform in NodeJS.Platform]?: ProcessTable } = {
  linux: procTable,
  darwin: darwinTable,
}

/**
 * Elsewhere psTable has no candidate path and answers undefined.
 */
export const processTable: ProcessTable = tables[process.platform] ?? psTable
