import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignText } from '../../files/readForeignFile.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'
import { readLastLines } from './codexRecord.ts'

/**
 * Returns why a turn of Pi has failed that began at `since`. Pi's adapter reports a normal end, but Pi
 * records the reason. Undefined if the model has answered, or if there is no record.
 */
export async function readFailureOfPi(sessionId: string, since: number): Promise<string | undefined> {
  const known = await readForeignText(join(homedir(), '.pi', 'pi-acp', 'session-map.json')).catch(() => '')
  const file = valueAtPath(parseJson(known), ['sessions', sessionId, 'sessionFile'])
  const lines = typeof file === 'string' ? await readLastLines(file).catch(() => []) : []
  const last = lines
    .map((line) => valueAtPath(parseJson(line), ['message']))
    .findLast((message) => valueAtPath(message, ['role']) === 'assistant')
  const [at, end, reason] = ['timestamp', 'stopReason', 'errorMessage'].map((name) =>
    valueAtPath(last, [name]),
  )
  // Ignore the error of an earlier turn. It may be the last entry, because a command that Pi's adapter
  // handles without the model adds no entry for its own turn.
  if (end !== 'error' || !(Number(at) >= since)) return undefined
  return typeof reason === 'string' && reason ? plainReason(reason) : 'Pi failed without saying why.'
}

/**
 * Returns the message in Pi's reason for a failure. Some reasons are the raw response of the model's service,
 * such as `400: {"message": "…"}`.
 */
function plainReason(reason: string): string {
  const answer = parseJson(/^\d{3}: (\{[\s\S]*)$/.exec(reason)?.[1] ?? '')
  const message = valueAtPath(answer, ['error', 'message']) ?? valueAtPath(answer, ['message'])
  return typeof message === 'string' && message ? message : reason
}
