import type { DatabaseSync } from 'node:sqlite'
import { foreignKeyViolations, readValue } from './connection.ts'
import { runExpandOnly } from './migration-guards.ts'
import type { MigrationConnection } from './migration-guards.ts'
import {
  actualStateSchemaSha256,
  isFreshStateSchema,
  readRecordedStateSchemaIdentity,
  requireIdentity,
  stampStateSchemaIdentity,
  verifyRecordedStateSchemaIdentity,
  verifyStateSchema,
} from './schema-identity.ts'
import type { SchemaIdentity } from './schema-identity.ts'
import { STATE_SCHEMA_SQL } from './schema/schema.ts'

const STATE_SCHEMA_MIGRATION_SAFETY = 'expand-only'

export interface StateSchemaMigration {
  readonly fromVersion: number
  readonly toVersion: number
  readonly name: string
  readonly safety: typeof STATE_SCHEMA_MIGRATION_SAFETY
  readonly fromIdentity: SchemaIdentity
  readonly migrate: (connection: MigrationConnection) => void
}

export interface StateSchemaMigrationPlan {
  /** The oldest version that can be migrated; a database without a version has to carry its identity. */
  readonly baselineVersion: number
  readonly baselineIdentity: SchemaIdentity
  readonly currentVersion: number
  readonly currentSchemaSql: string
  readonly migrations: readonly StateSchemaMigration[]
}

export interface StateSchemaMigrationResult extends SchemaIdentity {
  readonly schemaVersion: number
  readonly previousVersion: number
  readonly initialized: boolean
}

const VERSION_1: SchemaIdentity = {
  actualSchemaSha256: 'b4dd70c195e02fc9db3ef7cac912d254d532fe111606af486daaafb1f96c46fd',
  sourceSchemaSha256: '2b002ee615be6a95e5e394e6ff95ce8b4b04f893d3d3c69ee9cc04bc2650e7cd',
}

/** What a database of each version says of itself. Once it is with operators, no digest ever changes. */
export const STATE_SCHEMA_VERSIONS = [VERSION_1] as const
export const CURRENT_STATE_SCHEMA_VERSION = STATE_SCHEMA_VERSIONS.length

/**
 * The next version appends a fragment to the schema text, its digests to the versions above (the test of the schema text
 * names them), and a step here that executes that fragment. The step's `fromIdentity` is that of the version before it.
 */
export const STATE_SCHEMA_MIGRATION_PLAN: StateSchemaMigrationPlan = {
  baselineVersion: 1,
  baselineIdentity: VERSION_1,
  currentVersion: CURRENT_STATE_SCHEMA_VERSION,
  currentSchemaSql: STATE_SCHEMA_SQL,
  migrations: [],
}

const LARGEST_VERSION = 2_147_483_647

const isVersion = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= LARGEST_VERSION

export function readUserVersion(database: DatabaseSync): number {
  const version = readValue(database, 'PRAGMA user_version')
  if (!isVersion(version)) throw new Error(`state schema user_version is invalid: ${version}`)
  return version
}

export function setUserVersion(database: DatabaseSync, version: number): void {
  if (!isVersion(version)) throw new Error(`refusing invalid state schema version ${version}`)
  database.exec(`PRAGMA user_version = ${version}`)
}

export function validateStateSchemaMigrationPlan(
  plan: StateSchemaMigrationPlan,
): ReadonlyMap<number, StateSchemaMigration> {
  const { baselineVersion, currentVersion } = plan
  if (
    !Number.isInteger(baselineVersion) ||
    baselineVersion < 1 ||
    !Number.isInteger(currentVersion) ||
    currentVersion < baselineVersion
  ) {
    throw new Error('state schema migration version bounds are invalid')
  }
  const steps = new Map<number, StateSchemaMigration>()
  for (const step of plan.migrations) {
    const { fromVersion, toVersion } = step
    const valid =
      Number.isInteger(fromVersion) &&
      fromVersion >= baselineVersion &&
      toVersion === fromVersion + 1 &&
      toVersion <= currentVersion &&
      step.name.length > 0 &&
      step.safety === STATE_SCHEMA_MIGRATION_SAFETY
    if (!valid) throw new Error(`invalid state schema migration ${fromVersion} -> ${toVersion}`)
    if (steps.has(fromVersion)) {
      throw new Error(`duplicate state schema migration from version ${fromVersion}`)
    }
    steps.set(fromVersion, step)
  }
  for (let version = baselineVersion; version < currentVersion; version++) stepFrom(steps, version)
  return steps
}

/** Whether opening will change an existing database, which takes a backup first. Only reads. */
export function stateSchemaAdvanceRequired(
  database: DatabaseSync,
  plan: StateSchemaMigrationPlan = STATE_SCHEMA_MIGRATION_PLAN,
): boolean {
  const steps = validateStateSchemaMigrationPlan(plan)
  const version = readUserVersion(database)
  refuseNewer(version, plan)
  if (isFreshStateSchema(database)) {
    refuseFreshWithVersion(version)
    return false
  }
  if (version === plan.currentVersion) return false
  if (carriesCurrentSchema(version, plan)) {
    verifyRecordedCurrentSchema(database, plan.currentSchemaSql)
    return true
  }
  const recorded = verifyRecordedStateSchemaIdentity(database)
  const effective = effectiveVersion(version, recorded, plan)
  if (effective < plan.currentVersion) {
    requireIdentity(`state schema version ${effective}`, recorded, stepFrom(steps, effective).fromIdentity)
  }
  return true
}

/** Brings the database to the current version, or leaves it as it was and fails. */
export function migrateStateSchema(
  database: DatabaseSync,
  plan: StateSchemaMigrationPlan = STATE_SCHEMA_MIGRATION_PLAN,
): StateSchemaMigrationResult {
  const steps = validateStateSchemaMigrationPlan(plan)
  database.exec('BEGIN IMMEDIATE')
  try {
    const previousVersion = readUserVersion(database)
    refuseNewer(previousVersion, plan)
    const initialized = isFreshStateSchema(database)
    let identity: SchemaIdentity
    if (!initialized && carriesCurrentSchema(previousVersion, plan)) {
      identity = verifyRecordedCurrentSchema(database, plan.currentSchemaSql)
    } else {
      if (initialized) {
        refuseFreshWithVersion(previousVersion)
        database.exec(plan.currentSchemaSql)
      } else {
        runMigrations(database, plan, steps, previousVersion)
      }
      identity = verifyStateSchema(database, plan.currentSchemaSql)
    }
    stampStateSchemaIdentity(database, identity)
    // A database that stays as it was is checked beside the start.
    if (previousVersion !== plan.currentVersion) assertForeignKeys(database)
    setUserVersion(database, plan.currentVersion)
    database.exec('COMMIT')
    return { ...identity, schemaVersion: plan.currentVersion, previousVersion, initialized }
  } catch (error) {
    try {
      database.exec('ROLLBACK')
    } catch {
      // The first failure is the one that tells what happened.
    }
    throw error
  }
}

function runMigrations(
  database: DatabaseSync,
  plan: StateSchemaMigrationPlan,
  steps: ReadonlyMap<number, StateSchemaMigration>,
  previousVersion: number,
): void {
  let recorded: SchemaIdentity = verifyRecordedStateSchemaIdentity(database)
  let version = effectiveVersion(previousVersion, recorded, plan)
  while (version < plan.currentVersion) {
    const step = stepFrom(steps, version)
    requireIdentity(`state schema version ${version}`, recorded, step.fromIdentity)
    runMigrationStep(database, step)
    version = step.toVersion
    setUserVersion(database, version)
    if (version === plan.currentVersion) break
    const { fromIdentity } = stepFrom(steps, version)
    const migrated = {
      actualSchemaSha256: actualStateSchemaSha256(database),
      sourceSchemaSha256: fromIdentity.sourceSchemaSha256,
    }
    requireIdentity(`migrated state schema version ${version}`, migrated, fromIdentity)
    stampStateSchemaIdentity(database, migrated)
    recorded = migrated
  }
}

function runMigrationStep(database: DatabaseSync, step: StateSchemaMigration): void {
  runExpandOnly(database, step.migrate)
  if (!database.isTransaction) {
    throw new Error(
      `state schema migration ${step.fromVersion} -> ${step.toVersion} escaped its startup transaction`,
    )
  }
}

/** The live schema has to be that of the text, and the record of its last open has to say the same. */
function verifyRecordedCurrentSchema(database: DatabaseSync, schemaSql: string): SchemaIdentity {
  const identity = verifyStateSchema(database, schemaSql)
  requireIdentity('recorded current state schema', readRecordedStateSchemaIdentity(database), identity)
  return identity
}

function assertForeignKeys(database: DatabaseSync): void {
  const violations = foreignKeyViolations(database)
  if (violations > 0) {
    throw new Error(`state schema migration leaves ${violations} foreign-key violation(s)`)
  }
}

/** Version 0 is a database from before versions were kept; as long as no step exists it is current too. */
function carriesCurrentSchema(version: number, plan: StateSchemaMigrationPlan): boolean {
  return version === plan.currentVersion || (version === 0 && plan.baselineVersion === plan.currentVersion)
}

function stepFrom(steps: ReadonlyMap<number, StateSchemaMigration>, version: number): StateSchemaMigration {
  const step = steps.get(version)
  if (!step) throw new Error(`missing state schema migration ${version} -> ${version + 1}`)
  return step
}

/** A database from before versions were kept counts as the baseline, if it carries that identity. */
function effectiveVersion(version: number, recorded: SchemaIdentity, plan: StateSchemaMigrationPlan): number {
  if (version === 0) {
    requireIdentity('unversioned state schema baseline', recorded, plan.baselineIdentity)
    return plan.baselineVersion
  }
  if (version < plan.baselineVersion) {
    throw new Error(`state schema version ${version} predates the supported baseline ${plan.baselineVersion}`)
  }
  return version
}

export class NewerState extends Error {}

function refuseNewer(version: number, plan: StateSchemaMigrationPlan): void {
  if (version > plan.currentVersion) {
    throw new NewerState(
      `state schema version ${version} is newer than supported version ${plan.currentVersion}`,
    )
  }
}

function refuseFreshWithVersion(version: number): void {
  if (version !== 0) throw new Error(`fresh state database carries unexpected user_version ${version}`)
}
