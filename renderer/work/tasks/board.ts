import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { StoreApi } from 'zustand/vanilla'
import { findNode } from '../../../shared/canvas/work-target.ts'
import { questionId } from '../../../shared/work/questions.ts'
import type { Task, TaskState } from '../../../shared/work/types.ts'
import { placeOf } from '../../app/machines.ts'
import { usePageState } from '../../app/state.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import type { PageBridge } from '../../app/bridge.ts'
import { currentTitle } from '../items/item-text.ts'
import { stateLabel } from '../items/lanes.ts'
import type { LaneId } from '../items/lanes.ts'
import { useOnItsWay } from '../../app/sent-work.ts'
import { canvasName, runWorkCanvasMutation } from '../items/work-calls.ts'

/** What one open board shows beside the tasks themselves. It goes when the board closes. */
export interface BoardState {
  readonly searchOpen: boolean
  readonly query: string
  readonly hideClosed: boolean
  /** The create dialog is open. */
  readonly creating: boolean
  readonly creatingPending: boolean
  /** Whose move, rename or answer began last and has not ended. */
  readonly pendingTaskId?: string
  readonly editingTaskId?: string
  readonly selectedTaskId?: string
  /** Whose menu is open. */
  readonly menuTaskId?: string
  /** The card in the operator's hand. */
  readonly activeTaskId?: string
  /** Where it would fall. */
  readonly activeLane?: LaneId
  /** Over whose cards the operator's hand moves. */
  readonly handLane?: LaneId
  /** Where a card was dropped that has not arrived yet. */
  readonly landing?: { readonly taskId: string; readonly lane: LaneId }
  readonly error: string
  /** Read out to those who do not see the board. */
  readonly announcement: string
}

export interface TaskBoardModel {
  readonly nodeId: string
  readonly state$: StoreApi<BoardState>
  /** The operator's hand moves over the cards of a lane: until it rests, they stay where they are. */
  holdLane(lane: LaneId): void
  transitionTask(task: Task, state: TaskState): Promise<void>
  // These three answer whether it is done: what was typed can go.
  createTask(title: string, details: string, role: string): Promise<boolean>
  saveTaskTitle(task: Task, text: string): Promise<boolean>
  respondToTask(task: Task, text: string, disposition: 'working' | 'rejected'): Promise<boolean>
}

export const BoardContext = createContext<TaskBoardModel>(undefined!)

export const useBoard = (): TaskBoardModel => useContext(BoardContext)

export const useBoardState = <Selected>(select: (state: BoardState) => Selected): Selected =>
  useStore(useBoard().state$, select)

/** Whether a change of the task has not been made yet, here or on the machine that keeps it. */
export function useIsPending(taskId: string): boolean {
  const isBegun = useBoardState(({ pendingTaskId }) => pendingTaskId === taskId)
  return useOnItsWay(taskId) !== undefined || isBegun
}

/** Why no task can be written on this board. */
export function useNoNewTasks(): string | undefined {
  const { nodeId } = useBoard()
  return usePageState((state) => {
    if (state.settings.station.role === 'remote') {
      return 'Tasks are written, moved and answered on the Ruvoded Center.'
    }
    const node = findNode(state.doc, nodeId)
    const { machine, trouble, isOutside } = (node && placeOf(state, node)) ?? {}
    return isOutside && `New tasks cannot be written here: ${machine}, which keeps them, is ${trouble}.`
  })
}

/** A hand that has just come to rest may be about to press. */
const HAND_RESTS_MS = 1000

const NO_EDITING = 'Task editing is not available until the current work service is ready.'

export function makeTaskBoard(nodeId: string): TaskBoardModel {
  const state$ = createStore<BoardState>()(() => ({
    searchOpen: false,
    query: '',
    hideClosed: false,
    creating: false,
    creatingPending: false,
    error: '',
    announcement: '',
  }))
  const set = state$.setState
  const announce = (announcement: string) => set({ announcement })

  /** Answers the changed task. Why there is none stands on the board then. */
  async function change(
    task: Task,
    call: (api: Required<PageBridge>, ...at: [canvas: string, node: string, task: string]) => WorkCall,
    refused?: string,
  ): Promise<Task | undefined> {
    set({ error: '', pendingTaskId: task.id })
    const canvas = canvasName()
    const api = getOrlendApi() as Required<PageBridge>
    const result = await runWorkCanvasMutation(canvas, () => call(api, canvas, nodeId, task.id))
    set({ pendingTaskId: undefined })
    if (result?.ok) return result.data
    if (result) set({ error: result.message })
    if (result && refused) announce(`${refused} ${result.message}`)
    return undefined
  }

  let rest: ReturnType<typeof setTimeout> | undefined

  return {
    nodeId,
    state$,

    holdLane(handLane) {
      clearTimeout(rest)
      rest = setTimeout(() => set({ handLane: undefined }), HAND_RESTS_MS)
      if (state$.getState().handLane !== handLane) set({ handLane })
    },

    async createTask(givenTitle, givenDetails, givenRole) {
      const api = getOrlendApi()
      const [title, details, workRole] = [givenTitle, givenDetails, givenRole].map((text) => text.trim())
      if (!api?.workTaskCreate || !title) return false
      set({ error: '', creatingPending: true })
      const canvas = canvasName()
      const metadata = { title, ...(details && { details }), ...(workRole && { workRole }) }
      const result = await runWorkCanvasMutation(canvas, () =>
        api.workTaskCreate!(canvas, nodeId, title, metadata),
      )
      set({ creatingPending: false })
      if (result?.ok) {
        set({ creating: false, selectedTaskId: result.data.id, announcement: `Created ${title} in Queue.` })
      } else if (result) set({ error: result.message })
      return result?.ok === true
    },

    async transitionTask(task, state) {
      if (!getOrlendApi()?.workTaskTransition || state === task.state) return
      const title = currentTitle(task)
      const moved = await change(
        task,
        (api, ...at) => api.workTaskTransition(...at, state),
        `Could not move ${title}.`,
      )
      if (moved) announce(`Moved ${title} to ${stateLabel(state)}.`)
    },

    async saveTaskTitle(task, given) {
      const text = given.trim()
      if (!getOrlendApi()?.workTaskDescribe || !text) {
        set({ error: NO_EDITING })
        return false
      }
      const renamed = await change(task, (api, ...at) => api.workTaskDescribe(...at, text))
      if (!renamed) return false
      set(({ editingTaskId }) => ({ editingTaskId: editingTaskId === task.id ? undefined : editingTaskId }))
      announce(`Renamed task to ${text}.`)
      return true
    },

    async respondToTask(task, given, disposition) {
      const text = given.trim()
      if (!getOrlendApi()?.workTaskRespond || !text) return false
      const title = currentTitle(task)
      const answered = await change(
        task,
        (api, ...at) => api.workTaskRespond(...at, text, disposition, questionId(task)),
        `Could not respond to ${title}.`,
      )
      if (!answered) return false
      announce(
        disposition === 'working'
          ? `Responded to ${title} and returned it to Working.`
          : `Recorded the decision and moved ${title} to Rejected.`,
      )
      return true
    },
  }
}

type WorkCall = ReturnType<Required<PageBridge>['workTaskTransition']>
