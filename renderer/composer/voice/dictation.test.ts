/*
 * Follows dictated audio from microphone frames to text. Frames are collected until a pause or the
 * time limit, trimmed to speech, and then transcribed by a local model service or by the host's
 * engine. The model loader and the host are fakes that record what they are asked, so the tests
 * can compare the exact order of loads and requests as well as the results.
 */
import { describe, expect, it } from 'vitest'
import { type HexVoiceRequest, HexVoiceRequestSchema } from '../../contracts/records/hosts/hexVoice.ts'
import { conditionRecording } from './conditionRecording.ts'
import { createHexVoiceClient } from './createHexVoiceClient.ts'
import { createTranscriptionService, type TranscriptionReply } from './createTranscriptionService.ts'
import { createFrameCollector } from './startCapture.ts'

/**
 * Every sample has the same value, so the root mean square of a buffer equals its level: 0.5
 * counts as speech for the frame collector, whose threshold is 0.01, and 0 doesn't.
 */
const sound = (seconds: number, level: number, rate = 16_000) =>
  new Float32Array(Math.round(seconds * rate)).fill(level)

describe('a recording', () => {
  it.each([
    ['nothing if it is silent', [sound(1, 0)], 16_000, 0],
    ['nothing if it contains only a short noise', [sound(0.2, 0.9)], 16_000, 0],
    ['nothing if it contains only a hum', [sound(1, 0.005)], 16_000, 0],
    ['0.4 seconds if it contains a short word', [sound(1, 0), sound(0.1, 0.5), sound(1, 0)], 16_000, 0.4],
    ['its full length if it contains only speech', [sound(10, 0.5, 44_100)], 44_100, 10],
  ])('is trimmed to %s', (_name, chunks, rate, seconds) => {
    // The expected length is counted at 16,000 samples per second whatever the input rate: ten
    // seconds at 44,100 go in as 441,000 samples and must come out as 160,000.
    expect(conditionRecording(chunks, rate).length).toBe(seconds * 16_000)
  })

  it('ends at a pause, but only after speech', () => {
    // Without a time limit, only a pause can return 'done'.
    const { add } = createFrameCollector(16_000, Infinity)
    // Pairs of level and time in milliseconds. Five seconds of silence come before any speech and
    // must not count. Speech at 5100 starts the pause of 1400 ms, so 6499 is one millisecond too
    // early and 6500 ends the recording.
    const heard = [
      [0, 0],
      [0, 5000],
      [0.5, 5100],
      [0, 6499],
      [0, 6500],
    ] as const
    expect(heard.map(([level, now]) => add(sound(0.1, level), now))).toEqual([
      'more',
      'more',
      'more',
      'more',
      'done',
    ])
  })

  it('ends exactly at its limit', () => {
    const { add, chunks } = createFrameCollector(16_000, 1)
    // One second leaves room for 16,000 samples. The first frame takes 9600, so the second is cut
    // to the remaining 6400. The times are 1 ms apart, which rules out a pause as the reason.
    expect([add(sound(0.6, 0.5), 0), add(sound(0.6, 0.5), 1)]).toEqual(['more', 'done'])
    expect(chunks.map(({ length }) => length)).toEqual([9600, 6400])
  })
})

it('loads a speech model once, without the GPU if that fails, and reports partial text', async () => {
  const loads: string[] = []
  const replies: TranscriptionReply[] = []
  const handle = createTranscriptionService(
    async (modelId, device) => {
      loads.push(`${modelId.split('/')[1]} ${device}`)
      // Fails only when a device is requested, which forces the service to try again with none.
      if (device) throw new Error('No adapter')
      return async (_samples, call, onPiece) => {
        // The first piece is blank. The replies expected below start with 'Guten', so a blank text
        // must not be reported, and later partial texts contain the earlier pieces.
        for (const piece of [' ', 'Guten', ' Tag']) onPiece?.(piece)
        return `${call.language} ${call.chunk_length_s}`
      }
    },
    (reply) => replies.push(reply),
  )
  const options = { language: 'de', model: 'base', useWebGpu: true } as const
  const ask = (id: number, seconds: number) =>
    handle({ type: 'transcribe', id, samples: sound(seconds, 0), options, stream: id === 2 })
  // Both requests start before any model is loaded, so they must share one load. Their lengths lie
  // on either side of the limit for chunking: 29 seconds get no chunk length, 30 seconds do.
  await Promise.all([ask(0, 29), ask(1, 30)])
  await ask(2, 1)
  expect(loads).toEqual(['whisper-base webgpu', 'whisper-base undefined'])
  // A reply without text would appear here as false, so this also proves that no error was sent.
  expect(replies.map((reply) => 'text' in reply && reply.text)).toEqual([
    'de undefined',
    'de 30',
    'Guten',
    'Guten Tag',
    'de undefined',
  ])
})

describe("the host's speech engine", () => {
  // A fake host that reports a job as done only when asked with 'wait' or 'status'. Parsing each
  // request with the schema makes a malformed one fail the test.
  function engine({ supportsWait = true, onFinish = () => {} } = {}) {
    const requests: HexVoiceRequest[] = []
    const client = createHexVoiceClient(async (request) => {
      requests.push(HexVoiceRequestSchema.parse(request))
      if (request.action === 'cancel' || !('id' in request)) return { kind: 'cancelled' }
      if (request.action === 'finish') onFinish()
      const phase = ['wait', 'status'].includes(request.action) ? 'done' : 'transcribing'
      return {
        kind: 'job',
        job: { id: request.id, phase, transcript: 'Hello', ...(supportsWait && { supportsWait }) },
      }
    })
    return { client, requests, actions: () => requests.map(({ action }) => action).join(' ') }
  }
  const job = { model: 'small', language: 'en', signal: new AbortController().signal }

  // With long polling, the job begun in advance is used for the recording. Without it, that job is
  // cancelled and a new one begins once the recording is there.
  it.each([
    [true, 'begin append append finish wait cancel'],
    [false, 'begin cancel begin append append finish status cancel'],
  ])('gets the whole recording (supports long polling: %s)', async (supportsWait, expected) => {
    const { client, requests, actions } = engine({ supportsWait })
    await client.begin(job)
    expect(await client.transcribe(sound(7, -1), job)).toBe('Hello')
    expect(actions()).toBe(expected)
    // Each part is decoded by itself before joining, because each is a separate base64 string.
    const wav = requests
      .map((request) => (request.action === 'append' ? atob(request.audioBase64) : ''))
      .join('')
    // The header has 44 bytes, and a second has 16,000 samples of 2 bytes. A sample of -1 becomes
    // -32,768, which is 00 80 with the low byte first.
    expect([wav.length, wav.slice(8, 16), wav.slice(-2)]).toEqual([44 + 7 * 32_000, 'WAVEfmt ', '\x00\x80'])
  })

  it('gets no part of a recording that is too long', async () => {
    const { client, actions } = engine()
    // One sample above 300 seconds. The empty list of actions shows that the length is checked
    // before a job begins.
    await expect(client.transcribe(new Float32Array(300 * 16_000 + 1), job)).rejects.toMatchObject({
      code: 'invalid_request',
    })
    expect(actions()).toBe('')
  })

  it('stops its job when the user cancels', async () => {
    const user = new AbortController()
    const { client, actions } = engine({
      supportsWait: false,
      // The timer lets the reply to 'finish' go out before the user cancels. No 'status' may
      // follow, so the client has to notice the cancellation before its first query.
      onFinish: () => void setTimeout(() => user.abort()),
    })
    await expect(client.transcribe(sound(1, 0.5), { ...job, signal: user.signal })).rejects.toMatchObject({
      code: 'cancelled',
    })
    expect(actions()).toBe('begin append finish cancel')
  })
})
