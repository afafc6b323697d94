import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { agent, canvas } from '../shared/canvas/fixtures.ts'
import { descendants, HomeWithAgents, say, standIn } from './harness/agents.ts'
import { type RunningApplication, startApplication } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'

test('an operator talks to an agent, answers it, changes its model, loses it and goes on', async () => {
  // `using` disposes in reverse order, so the application, declared after the home, has stopped
  // before the home is disposed of.
  using home = new HomeWithAgents()
  await using app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
  const { page } = app
  await becomeCenter(page)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const transcript = page.getByRole('log')
  /** Of the question that waits: the earlier ones still show what could be answered. */
  const answer = (name: string) => page.locator('button:enabled', { hasText: name })
  // Looks at the processes below the application and not at the page, so an empty list means that
  // the agent has really ended.
  const agents = () => descendants(app).filter((line) => line.endsWith(' acp'))

  await button('Add canvas item').click()
  const entry = button('Add Hermes agents to chat with')
  await entry.getByText('adds default').waitFor()
  await entry.click()
  const card = page.getByRole('group', { name: /^default/ })
  await card.dblclick()
  await button('attach').click()

  await say(page, 'hello')
  await transcript.getByText('model-x heard: hello').waitFor()
  await say(page, '/ask deploy the shop')
  await answer('Allow once').click()
  await transcript.getByText('Allowed: deploy the shop').waitFor()
  await say(page, '/ask drop the database')
  await answer('Deny').waitFor()
  // A page that is loaded anew knows that the agent waits, and what was said.
  await page.reload()
  await page.getByText('asks for permission in its chat').waitFor()
  await card.click()
  await page.keyboard.press('Enter')
  await transcript.getByText('Allowed: deploy the shop').waitFor()
  // The question was asked before the page was loaded anew, and the answer still has to reach the
  // agent.
  await answer('Deny').click()
  await transcript.getByText('Denied: drop the database').waitFor()

  await button('Model').click()
  await page.getByRole('option', { name: 'the quick one' }).click()
  await button('Model').getByText('Model Y').waitFor()
  await say(page, 'and now?')
  await transcript.getByText('model-y heard: and now?').waitFor()

  // One word in a file of more than a megabyte.
  await say(page, '/edit')
  const question = page.getByRole('region', { name: 'Permission' }).last()
  await question.getByText('+ const price31000 = 12').waitFor()
  // `price30000` stands in the same file, away from the change. Its absence shows that the
  // question holds an extract and not the file.
  expect(await question.innerText()).not.toContain('price30000')
  await answer('Allow once').click()
  await transcript.getByText('The edit has completed.').waitFor()

  // The agent is busy: what it cannot take now stays with the operator.
  await say(page, '/ask wait for me')
  await answer('Allow once').waitFor()
  await say(page, 'not yet')
  await transcript.getByText('turn in flight').waitFor()
  // A refused message must not be lost, so the text is still in the field.
  expect(await page.getByRole('textbox', { name: 'Message' }).inputValue()).toBe('not yet')
  await answer('Allow once').click()
  await transcript.getByText('Allowed: wait for me').waitFor()

  // What it is at can be ended, and what was not answered comes back to be said in another way.
  await say(page, '/late 600000')
  await button('stop').click()
  await transcript.getByText('You have stopped the agent.').waitFor()
  const message = page.getByRole('textbox', { name: 'Message' })
  expect(await message.inputValue()).toBe('/late 600000')
  await say(page, 'something else')
  await transcript.getByText('heard: something else').waitFor()
  // The turn has to be over before the next message, or it would be refused like `not yet` above.
  await button('stop').waitFor({ state: 'detached' })

  await say(page, '/die 3')
  await page.getByText('ACP session closed.').waitFor()
  // Polled, since the process may need a moment to vanish after the page has reported the end.
  await expect.poll(agents).toEqual([])
  await button('reconnect').click()
  // What the agent had begun to say before it exited is kept, and the exit code follows it in the
  // transcript.
  await transcript.getByText('I was about to say').waitFor()
  await transcript.getByText('agent process exited (code 3)').waitFor()
  await say(page, 'go on')
  await transcript.getByText('heard: go on').waitFor()

  // The page is loaded anew before the agent comes back: the conversation and the half-written text are still there.
  await say(page, '/die 4')
  // Waits until the page knows that the agent is gone, so that the text is typed into a chat
  // without an agent.
  await button('reconnect').waitFor()
  await page.getByRole('textbox', { name: 'Message' }).fill('half a thought')
  await page.reload()
  await card.dblclick()
  expect(await page.getByRole('textbox', { name: 'Message' }).inputValue()).toBe('half a thought')
  await button('reconnect').click()
  await transcript.getByText('heard: go on').waitFor()
  await transcript.getByText('agent process exited (code 4)').waitFor()

  // Closing the view leaves the agent alone; deleting its card ends it.
  await button('Close ACP chat').click()
  expect(agents()).toHaveLength(1)
  home.answerDialogs(1)
  await card.click()
  await page.keyboard.press('Delete')
  await card.waitFor({ state: 'detached' })
  await expect.poll(agents).toEqual([])
  // Covers the whole run: neither the two exits nor the reloads may have made the application
  // complain.
  expect(app.complaints()).toBe('')
})

test('a quit asks about an agent at work; when it is called off, the new window shows the chat', async () => {
  using home = new HomeWithAgents()
  await using app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
  // Reads `app.page` on each call, because there is another page after `app.connect()`.
  const openChat = () => app.page.getByRole('group', { name: /^default/ }).dblclick()
  await becomeCenter(app.page)
  await writeAside(app.page, canvas([agent('default')], []))
  await openChat()
  await app.page.getByRole('button', { name: 'attach' }).click()
  await say(app.page, 'hello')
  // Leaves the agent in the middle of a turn, without which the quit would have no chat to name.
  await say(app.page, '/late 600000')

  // Keeps hold of the old page to see it close; `app.page` is used for the new window later on.
  const { page } = app
  await app.closeWindow()
  await expect
    .poll(() => readFileSync(`${home.dialogs}.asked`, 'utf8'))
    .toContain('• 1 chat in which an agent works')
  await expect.poll(() => page.isClosed()).toBe(true)
  await app.connect()
  await openChat()
  await app.page.getByRole('log').getByText('model-x heard: hello').waitFor()
  // The message is still under way: the agent has worked on while there was no window.
  await app.page.getByRole('status', { name: 'sending', exact: true }).first().waitFor()
  expect(app.complaints()).toBe('')
})

const attach = async ({ page }: RunningApplication) => {
  await page.getByRole('group', { name: /^default/ }).dblclick()
  await page.getByRole('button', { name: 'attach' }).click()
}

test("yesterday's chat goes on after a quit", async () => {
  using home = new HomeWithAgents()
  const options = { home: home.path, env: { ORLEND_DIALOGS: home.dialogs } }
  {
    // The block ends the first run. `await using` waits there until the application has stopped,
    // so the second one starts on the same home only afterwards.
    await using app = await startApplication(options)
    await becomeCenter(app.page)
    await writeAside(app.page, canvas([agent('default')], []))
    await attach(app)
    await say(app.page, 'the door is blue')
    await app.page.getByRole('log').getByText('heard: the door is blue').waitFor()
  }
  await using app = await startApplication(options)
  await attach(app)
  await app.page.getByRole('log').getByText('heard: the door is blue').waitFor()
})

test('an agent that works on after a crash ends at the next start, before its chat goes on', async () => {
  using home = new HomeWithAgents()
  const hermes = `"${standIn('hermes')}" "$@"`
  home.replaceTool('hermes', `[ "$*" = acp ] || exec ${hermes}\n{ cat; sleep 600; } | ${hermes}`)
  const options = { home: home.path, env: { ORLEND_DIALOGS: home.dialogs } }
  const agents = (app: RunningApplication) => descendants(app).filter((line) => line.endsWith('hermes acp'))
  const before = await startApplication(options)
  await becomeCenter(before.page)
  await writeAside(before.page, canvas([agent('default')], []))
  await attach(before)
  await say(before.page, 'the door is blue')
  await before.page.getByRole('log').getByText('heard: the door is blue').waitFor()
  // SIGKILL cannot be caught, so the application has no chance to end its agent.
  before.process.kill('SIGKILL')
  await before.stop()
  const left = agents(before)
  // Makes sure that an agent did survive; with an empty list the last check would pass without
  // proving anything.
  expect(left).not.toEqual([])

  await using app = await startApplication(options)
  await attach(app)
  await app.page.getByRole('log').getByText('heard: the door is blue').waitFor()
  // The new run has an agent of its own, so the list need not be empty; only the processes of the
  // first run must be gone.
  expect(agents(app).filter((line) => left.includes(line))).toEqual([])
})
