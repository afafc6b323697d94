/*
 * Keeps in two tables which canvases play and which of their nodes and regions are paused. The
 * canvas row carries the playing flags; paused members have rows of their own, which are read only
 * once the canvas row is found. Pausing a member therefore makes sure of the canvas row first, and
 * a canvas without one reads back as undefined, not as paused.
 */
import type { PauseScope, PauseState } from '../../shared/ipc/records/factory.ts'
import type { StateReader, StateWriter } from '../state/index.ts'

export type MemberScope = Extract<PauseScope, { readonly id: string }>

export function loadPauseStates(db: StateReader): Map<string, PauseState> {
  const canvases = db.all<{ readonly name: string }>(SELECT_CANVASES)
  // The names come from the same table in which stateForCanvas looks them up, so it finds a row
  // for each.
  return new Map(canvases.map(({ name }) => [name, stateForCanvas(db, name)!]))
}

/** Nothing for a canvas of which nothing was ever played or paused. */
export function stateForCanvas(db: StateReader, canvasName: string): PauseState | undefined {
  const canvas = db.get<{ playing: number; everPlayed: number }>(SELECT_CANVAS, [canvasName])
  if (canvas === undefined) return undefined
  const scopes = db.all<MemberScope>(SELECT_SCOPES, [canvasName])
  const paused = (wanted: MemberScope['kind']) =>
    scopes.filter(({ kind }) => kind === wanted).map(({ id }) => id)
  return {
    playing: canvas.playing === 1,
    everPlayed: canvas.everPlayed === 1,
    pausedNodes: paused('node'),
    pausedRegions: paused('region'),
  }
}

export function forgetCanvas(db: StateWriter, canvasName: string): void {
  db.run(FORGET, [canvasName])
}

/** What a Remote holds back of a canvas, which otherwise does as the Ruvoded Center says. */
export function storeHeld(db: StateWriter, canvasName: string, scope: PauseScope, held: boolean): void {
  if (scope.kind !== 'canvas') {
    // Without this row first, storeMemberPaused would add the canvas with playing = 0, and holding
    // one node would hold all of it. A row that exists is left alone: a canvas already held stays
    // at playing = 0.
    if (held) db.run(PLAY_NEW, [canvasName, now()])
    storeMemberPaused(db, canvasName, scope, held)
  } else if (held) {
    db.run(ADD_CANVAS, [canvasName, now()])
    // ADD_CANVAS leaves an existing row as it is, so one with playing = 1 is brought to 0 only
    // here.
    db.run(PAUSE, [now(), canvasName])
  } else {
    forgetCanvas(db, canvasName)
  }
}

/** A canvas that was played once counts as such for good. */
export function storePlaying(db: StateWriter, canvasName: string, playing: boolean): void {
  if (playing) db.run(PLAY, [canvasName, now()])
  else db.run(PAUSE, [now(), canvasName])
}

export function storeMemberPaused(
  db: StateWriter,
  canvasName: string,
  { kind, id }: MemberScope,
  paused: boolean,
): void {
  if (paused) {
    // Were this row missing, stateForCanvas would answer undefined before it reads the paused
    // members.
    db.run(ADD_CANVAS, [canvasName, now()])
    db.run(PAUSE_MEMBER, [canvasName, kind, id, now()])
  } else {
    db.run(RESUME_MEMBER, [canvasName, kind, id])
  }
}

const now = () => new Date().toISOString()

const SELECT_CANVASES = 'SELECT canvas_name AS name FROM factory_pause_canvases ORDER BY canvas_name'
const SELECT_CANVAS =
  'SELECT playing, ever_played AS everPlayed FROM factory_pause_canvases WHERE canvas_name = ?'
const SELECT_SCOPES = `SELECT scope_kind AS kind, scope_id AS id FROM factory_pause_scopes
  WHERE canvas_name = ? ORDER BY scope_kind, scope_id`
const PLAY = `INSERT INTO factory_pause_canvases (canvas_name, playing, ever_played, updated_at)
  VALUES (?, 1, 1, ?)
  ON CONFLICT (canvas_name) DO UPDATE SET playing = 1, ever_played = 1, updated_at = excluded.updated_at`
const PLAY_NEW = `INSERT INTO factory_pause_canvases (canvas_name, playing, ever_played, updated_at)
  VALUES (?, 1, 1, ?) ON CONFLICT (canvas_name) DO NOTHING`
const FORGET = 'DELETE FROM factory_pause_canvases WHERE canvas_name = ?'
/**
 * The time is bound before the name, unlike in the inserts. Without a row this changes nothing,
 * and ever_played stays as it was.
 */
const PAUSE = 'UPDATE factory_pause_canvases SET playing = 0, updated_at = ? WHERE canvas_name = ?'
const ADD_CANVAS = `INSERT INTO factory_pause_canvases (canvas_name, playing, ever_played, updated_at)
  VALUES (?, 0, 0, ?) ON CONFLICT (canvas_name) DO NOTHING`
const PAUSE_MEMBER = `INSERT INTO factory_pause_scopes (canvas_name, scope_kind, scope_id, paused_at)
  VALUES (?, ?, ?, ?)
  ON CONFLICT (canvas_name, scope_kind, scope_id) DO UPDATE SET paused_at = excluded.paused_at`
const RESUME_MEMBER =
  'DELETE FROM factory_pause_scopes WHERE canvas_name = ? AND scope_kind = ? AND scope_id = ?'
