import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignText } from '../../files/readForeignFile.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'
import { readLastLines } from './codexRecord.ts'

/**
 * Why a turn of Pi has failed that began then. Its adapter calls it ended without a word, but Pi writes it down. Nothing when
 * the model has answered, or there is no record.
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
  // A command of the adapter asks no model: the last word is that of an earlier turn.
  if (end !== 'error' || !(Number(at) >= since)) return undefined
  return typeof reason === 'string' && reason ? plainReason(reason) : 'Pi failed without saying why.'
}

/** What the model's service answered may stand there as it came, behind the status. */
function plainReason(reason: string): string {
  const answer = parseJson(/^\d{3}: (\{[\s\S]*)$/.exec(reason)?.[1] ?? '')
  const message = valueAtPath(answer, ['error', 'message']) ?? valueAtPath(answer, ['message'])
  return typeof message === 'string' && message ? message : reason
}
