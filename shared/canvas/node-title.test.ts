/*
 * Runs each sample node through all four title functions, so that a row shows where their rules
 * part. displayTitle builds on titleOf, so a change to the latter can move the last two columns
 * together.
 */
import { expect, it } from 'vitest'
import { note, region } from './fixtures.ts'
import { cardTitle, displayTitle, summaryTitle, titleOf } from './node-title.ts'
import type { CanvasNode } from './types.ts'

/**
 * The name "x" is what summaryTitle falls back to when the first line is blank.
 */
const text = (value: string): CanvasNode =>
  note('id', { entity: { kind: 'agent', name: 'x' } }, { text: value })
const place = { id: 'id', x: 0, y: 0, width: 1, height: 1 }
const file = (path: string): CanvasNode => ({ ...place, type: 'file', file: path })
const link = (url: string): CanvasNode => ({ ...place, type: 'link', url })
const group = (label?: string): CanvasNode => region('id', label === undefined ? {} : { label })

// For "notes/" the last segment is empty: titleOf returns it as it is, displayTitle falls back to
// the whole path, and cardTitle takes the last segment that is not empty. Port 443 is the default
// for https, so the URL's host drops it, while 81 stays. The label " " is trimmed away only for
// agents, who get the id instead.
it.each([
  // node, on its card, for agents, in graph messages, in the digest
  [text('  Plan \nmore'), '  Plan ', 'Plan', 'Plan', 'Plan'],
  [text('## Plan'), 'Plan', '## Plan', '## Plan', '## Plan'],
  // Its text lists what it keeps.
  [
    note('id', { entity: { kind: 'task' }, workRole: 'build' }, { text: 'Add the totals' }),
    'tasks · build',
    'Add the totals',
    'Add the totals',
    'Add the totals',
  ],
  // The lists of agents' work bring titles of any length, and the page cannot draw some of them.
  [
    text('e'.repeat(400)),
    `${'e'.repeat(300)}…`,
    'e'.repeat(400),
    `${'e'.repeat(300)}…`,
    `${'e'.repeat(300)}…`,
  ],
  [text('\nmore'), 'untitled', 'x', 'fallback', ''],
  [text('#'), 'untitled', '#', '#', '#'],
  [file('notes/a\\b.md'), 'a\\b.md', 'notes/a\\b.md', 'b.md', 'b.md'],
  [file('notes/'), 'notes', 'notes/', '', 'notes/'],
  [file('/'), '/', '/', '', '/'],
  [
    link('http://a.example:81/x'),
    'a.example:81',
    'http://a.example:81/x',
    'http://a.example:81/x',
    'http://a.example:81/x',
  ],
  [
    link('https://a.example:443/'),
    'a.example',
    'https://a.example:443/',
    'https://a.example:443/',
    'https://a.example:443/',
  ],
  [link('not a url'), 'not a url', 'not a url', 'not a url', 'not a url'],
  [group(), 'region', 'id', 'id', 'id'],
  [group(' '), ' ', 'id', ' ', ' '],
])('%j', (node, onCard, forAgents, inGraph, inDigest) => {
  expect([cardTitle(node), summaryTitle(node), titleOf(node, 'fallback'), displayTitle(node)]).toEqual([
    onCard,
    forAgents,
    inGraph,
    inDigest,
  ])
})
