import { PAGE_COMMANDS } from '../../cli/orlend/browser/commands.ts'
import { timeOf } from '../benchmark.ts'

// Runs in the seat of an agent: what its tool does for an evaluation, without the start of the tool itself.
const [target = ''] = process.argv.slice(2)
const evaluate = () => PAGE_COMMANDS['browser eval']!.perform({ target, code: 'document.title' })
console.log(JSON.stringify({ ms: await timeOf(evaluate, 50) }))
