import { randomInt } from 'node:crypto'
import { ulid } from 'ulid'

const RANGE = 2 ** 32

/** Left to itself the package asks the system for each of its sixteen random letters. */
export const newId = (): string => ulid(undefined, () => randomInt(RANGE) / RANGE)
