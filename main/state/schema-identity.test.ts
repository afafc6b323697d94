/*
 * Pins three things about schema identity: how SQL text is cut into tokens, what the two digests
 * are for known texts, and how differences between two schemas are worded. The token rows test a
 * pure function, while the other cases run their SQL in an in-memory SQLite database through
 * compileExpectedSchema.
 */
import { describe, expect, test } from 'vitest'
import {
  compileExpectedSchema,
  describeMismatch,
  expectedStateSchemaIdentity,
  normalizeSchemaSql,
} from './schema-identity.ts'

describe('normalizeSchemaSql', () => {
  test.each([
    ['CREATE TABLE t (a INTEGER)', ['create', 'table', 't', '(', 'a', 'integer', ')']],
    ['create \n table T(A integer) -- note', ['create', 'table', 't', '(', 'a', 'integer', ')']],
    ['T /* one */ ( [A b] )', ['t', '(', '[A b]', ')']],
    [`'x''y' 'Z'`, [`'x''y'`, `'Z'`]],
    ['[a]]b] "C""d" `E``f`', ['[a]]b]', '"C""d"', '`E``f`']],
    [`a->>'$.b' || c -> d`, ['a', '->>', `'$.b'`, '||', 'c', '->', 'd']],
    ['1.5<=2<>3!=4==5<<6', ['1', '.', '5', '<=', '2', '<>', '3', '!=', '4', '==', '5', '<<', '6']],
    ['a /* never closed', ['a']],
    [`a 'never closed''`, ['a', `'never closed''`]],
    ['a\u00a0B\u2003c:D', ['a', 'b', 'c:d']],
  ])('%s', (sql, tokens) => {
    // Compares the serialized string and not a parsed list, because that exact string goes into
    // the fingerprint.
    expect(normalizeSchemaSql(sql)).toBe(JSON.stringify(tokens))
  })
})

test('the fingerprint overlooks form, the source digest does not', () => {
  // Digests of the texts that the rules give, made with another program: databases out there carry such ones.
  const actualSchemaSha256 = '829d2d478d6463e22cd13727c68f0c2bf5c77d6d4badea31e90f0fc213099f66'
  const sourceSchemaSha256 = 'fbc0b67a0bb21d4cd793b5bbc202a29361a97cd66a66e0f6cf13a07d89a6d91c'
  expect(expectedStateSchemaIdentity('CREATE TABLE t (a INTEGER);')).toEqual({
    actualSchemaSha256,
    sourceSchemaSha256,
  })
  // Case, spacing and a comment differ here, so the tokens and the first digest stay equal while
  // the digest of the raw text changes.
  const other = expectedStateSchemaIdentity('create table  t (A integer) /* the same */;')
  expect(other.actualSchemaSha256).toBe(actualSchemaSha256)
  expect(other.sourceSchemaSha256).not.toBe(sourceSchemaSha256)
})

test('names what differs', () => {
  const expected = compileExpectedSchema('CREATE TABLE a (x); CREATE TABLE b (x); CREATE INDEX i ON a (x);')
  // Table a has another column, c and v exist only here, and b and i only in the expected schema,
  // so each of the three parts gets an entry.
  const live = compileExpectedSchema('CREATE TABLE a (x, y); CREATE TABLE c (x); CREATE VIEW v AS SELECT 1;')
  expect(describeMismatch(live, expected)).toBe(
    'unexpected=table:c,view:v; missing=index:i,table:b; changed=table:a',
  )
  expect(describeMismatch(live, live)).toBe('')
})
