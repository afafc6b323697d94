/*
 * Connects damaged canvases with the older states they can be restored to. `keptFor` names, for
 * one generation, the canvases whose newest whole state lies there, so that their documents are
 * kept. `takeFromBackups` looks for a newer whole state in the backups and writes it into its own
 * generation, leaving the head's damaged row alone.
 */
import { Effect } from 'effect'
import type { StateEngineShape } from '../state/index.ts'
import { damagedIn, newestWholeState } from './generations.ts'
import type { KeptIn } from './old-documents.ts'
import type { VerifiedPortfolio } from './verified-portfolio.ts'

/** What a damaged canvas can be restored to. */
export const keptFor =
  (portfolio: VerifiedPortfolio): KeptIn =>
  (db, generation) =>
    damagedIn(portfolio.readAuthority(db).documents)
      .filter(([, { wholeIn }]) => wholeIn === generation)
      .map(([name]) => name)

const PUT_BACK = `INSERT INTO canvas_generation_documents (generation, name, body, sha256, modified_at)
  SELECT generation, ?, ?, ?, ? FROM canvas_generations WHERE generation = ?
  ON CONFLICT DO UPDATE SET body = excluded.body, sha256 = excluded.sha256, modified_at = excluded.modified_at`

/** A backup may have a damaged canvas whole in a newer state than all that is here: it goes back to where it was. */
export const takeFromBackups = (state: StateEngineShape, portfolio: VerifiedPortfolio) =>
  Effect.gen(function* () {
    const documents = yield* state.read('canvas.damaged', (db) => portfolio.readAuthority(db).documents)
    for (const [name, { wholeIn }] of damagedIn(documents)) {
      const found = yield* state.findInBackups((db) => {
        const whole = newestWholeState(db, name)
        // Generations are text, and "10" would sort before "9", so they are compared as numbers.
        // Without a local whole state the 0 lets any generation from 1 on count as newer.
        const isNewer = whole && BigInt(whole.generation) > BigInt(wholeIn ?? 0)
        return isNewer && whole.canvas.doc.nodes.length > 0 ? whole : undefined
      })
      if (!found) continue
      const { body, revision, modifiedAt } = found.canvas
      yield* state.transaction('canvas.damaged', (db) =>
        db.run(PUT_BACK, [name, body, revision, modifiedAt, found.generation]),
      )
      portfolio.forget()
    }
  })
