import { expect, test } from 'vitest'
import { replaceOrlendApi } from '../app/bridge.ts'
import { getAgentAvatar } from './agent-identity.ts'

test('a picture is asked for once, and again only while there was none', async () => {
  const answers = [new Error('away'), null, 'data:image/png;base64,AA==']
  const asked: string[] = []
  const agentAvatar = async (key: string) => {
    asked.push(key)
    const answer = answers.shift()!
    if (answer instanceof Error) throw answer
    return answer
  }
  replaceOrlendApi({ agentAvatar })
  const twice = () => Promise.all([getAgentAvatar('box:zoe'), getAgentAvatar('box:zoe')])
  expect(await twice()).toEqual([null, null])
  expect(await twice()).toEqual([null, null])
  const [picture] = await twice()
  expect(await twice()).toEqual([picture, picture])
  expect(asked).toHaveLength(3)
})
