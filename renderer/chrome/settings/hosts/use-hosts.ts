/*
 * Holds the list of machines for the settings, together with a busy flag, one notice for the whole
 * section and one status line for each machine. Operations go to the bridge or the fleet
 * functions, most of them inside alone, which keeps busy raised while they run. Answers that carry
 * a list pass through answerOf, which turns a missing call or a rejection into a refusal, and then
 * through take, which stores the list or reports the failure. Testing and enrolling share ask,
 * which writes both the machine's line and the notice.
 */
import { useEffect, useState } from 'react'
import type { HostsResult, RemoteHost } from '../../../../shared/ipc/records/hosts.ts'
import { messageOf } from '../../../../shared/message-of.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import type { PageBridge } from '../../../app/bridge.ts'
import { confirmDestructive } from '../../../app/document/questions.ts'
import { addHost, enrolHost, removalQuestion } from '../../../app/fleet.ts'
import type { SectionNotice } from '../notes.tsx'
import { presentDeployResult } from './deploy-answer.ts'
import type { DeployPresentation } from './deploy-answer.ts'

interface Question {
  /** On the machine's card while it is asked, and when the answer has no words of its own. */
  readonly asking: string
  /**
   * Used on the card when a successful answer has an empty detail.
   */
  readonly done: string
  /** Said to the operator when it went well. */
  readonly success: string
}

const TEST: Question = { asking: 'testing…', done: 'ok', success: 'connection ok' }
const ENROLL: Question = {
  asking: 'configuring as Remote…',
  done: 'configured',
  success: 'Remote configured',
}

/** The station's machines, and what the operator may do with them, one thing at a time. */
export function useHosts() {
  const [hosts, setHosts] = useState<readonly RemoteHost[]>([])
  const [loading, setLoading] = useState(true)
  const [busy, setBusy] = useState(false)
  const [notice, setNotice] = useState<SectionNotice>()
  const [lines, setLines] = useState<{ readonly [id: string]: string }>({})

  const fail = (message: string) => setNotice({ kind: 'error', message })
  const succeed = (message: string) => setNotice({ kind: 'success', message })
  const say = (id: string, line: string) => setLines((before) => ({ ...before, [id]: line }))

  // Raises busy around one operation and hands its result on. It neither queues nor refuses a
  // second one; holding that back is up to whoever reads busy.
  const alone = async <Result>(operation: () => Promise<Result>): Promise<Result> => {
    setBusy(true)
    try {
      // The await matters: without it the finally block would lower busy as soon as the promise
      // was handed back, with the work still running.
      return await operation()
    } finally {
      setBusy(false)
    }
  }

  /** Answers whether the registry did what it was asked for. */
  const take = (answer: HostsResult, fallback: string): boolean => {
    // A refusal leaves the list as it was, so the machines known so far stay on screen.
    if (answer.ok) setHosts(answer.hosts)
    else fail(answer.message || fallback)
    return answer.ok
  }

  useEffect(() => {
    // Runs once after mounting. Since answerOf turns a rejection into a refusal, loading ends on
    // failure too.
    void answerOf(getOrlendApi()?.hostsList?.()).then((answer) => {
      take(answer, 'Could not load hosts.')
      setLoading(false)
    })
  }, [])

  // Runs one question from start to end and catches what the call throws, so callers can go on
  // after it without a handler of their own.
  const ask = async (
    id: string,
    { asking, done, success }: Question,
    call: (id: string) => Promise<{ ok: boolean; detail: string; message?: string }>,
  ) => {
    say(id, asking)
    try {
      const { ok, detail, message } = await call(id)
      // The card shows this as it is, while the notice must name the machine. For 'studio',
      // 'timeout' becomes 'studio: timeout', and 'studio: timeout' is left alone.
      const failure = detail || message || 'failed'
      say(id, ok ? detail || done : failure)
      if (ok) succeed(`${id}: ${success}`)
      // Most of them begin with the name of the machine.
      else fail(failure.startsWith(`${id}:`) ? failure : `${id}: ${failure}`)
    } catch (cause) {
      say(id, messageOf(cause))
      fail(messageOf(cause))
    }
  }

  return {
    hosts,
    loading,
    busy,
    notice,
    lines,
    setNotice,
    fail,
    say,

    test(id: string): void {
      const call = getOrlendApi()?.hostsTest
      if (call) void alone(() => ask(id, TEST, call))
    },

    enroll(id: string): void {
      void alone(async () => {
        // The list is read again even if enrolling failed, because ask does not pass the failure
        // on. If that reading fails too, its message replaces the notice from ask.
        await ask(id, ENROLL, enrolHost)
        take(await answerOf(getOrlendApi()?.hostsList?.()), 'Could not load hosts.')
      })
    },

    deploy(id: string): Promise<DeployPresentation> {
      const { hostsDeployRemote } = getOrlendApi() as Required<PageBridge>
      say(id, 'deploying…')
      return alone(async () => {
        // A rejection takes the shape of an ordinary failed answer, so presentDeployResult words
        // both. The result is returned rather than shown: the caller has to put its line and
        // notice on screen.
        const answer = await hostsDeployRemote({ id }).catch((cause) => ({
          ok: false,
          detail: messageOf(cause),
        }))
        return presentDeployResult(id, answer)
      })
    },

    async save(host: RemoteHost, isEdit: boolean): Promise<boolean> {
      // Wrapped in a function so that the request starts inside alone, after busy is raised. Both
      // branches answer with the full list, which take stores.
      const call = () => (isEdit ? getOrlendApi()?.hostsUpsert?.(host) : addHost(host))
      const isSaved = take(await alone(() => answerOf(call())), 'Save failed.')
      if (isSaved) succeed(`${isEdit ? 'Updated' : 'Added'} ${host.id}.`)
      return isSaved
    },

    async remove(id: string): Promise<boolean> {
      const call = getOrlendApi()?.hostsRemove
      // Asked outside alone, so busy is not raised while the operator decides. Declining and a
      // missing bridge both answer false and leave line and notice untouched.
      if (!call || !(await confirmDestructive(await removalQuestion(id)))) return false
      // A machine that is reached is told to stop its work first.
      say(id, 'removing…')
      const answer = await alone(() => answerOf(call(id)))
      take(answer, 'Remove failed.')
      // The empty text clears 'removing…', which would otherwise stay stored under this id.
      say(id, answer.ok ? '' : answer.message || 'Remove failed.')
      if (answer.ok) succeed(`Removed ${id}.`)
      return answer.ok
    },
  }
}

/** No answer is a refusal, too. */
async function answerOf(call: Promise<HostsResult> | undefined): Promise<HostsResult> {
  // The same shape as a refusal from the registry, so take and remove need only one failure path.
  // The const assertion keeps ok as the literal false, by which the result type is told apart.
  const refuse = (message: string) => ({ ok: false, code: 'io', message }) as const
  return call ? call.catch((cause) => refuse(messageOf(cause))) : refuse('Hosts API unavailable.')
}
