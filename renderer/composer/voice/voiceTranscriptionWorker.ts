import { env, pipeline, TextStreamer } from '@huggingface/transformers'
import mjs from 'onnxruntime-web/ort-wasm-simd-threaded.asyncify.mjs?url'
import wasm from 'onnxruntime-web/ort-wasm-simd-threaded.asyncify.wasm?url'
import {
  createTranscriptionService,
  type LoadModel,
  type TranscriptionRequest,
} from './createTranscriptionService.ts'

// Load the runtime from our own files. By default, the library loads it from a public CDN. Disable the cache
// as well: it would run our files from a blob URL, which the page's security policy forbids.
if (env.backends.onnx.wasm) env.backends.onnx.wasm.wasmPaths = { wasm, mjs }
env.useWasmCache = false

const loadModel: LoadModel = async (modelId, device, onReport) => {
  // Check for a GPU first. The library queues its sessions, and can't create any others after one has failed.
  if (device && !(await hasGpu())) throw new Error('No GPU adapter.')
  const transcriber = await pipeline('automatic-speech-recognition', modelId, {
    dtype: 'fp32',
    device,
    progress_callback: onReport,
  })
  return async (samples, call, onPiece) => {
    const streamer =
      onPiece && new TextStreamer(transcriber.tokenizer, { skip_prompt: true, callback_function: onPiece })
    const results = await transcriber(samples, { ...call, ...(streamer && { streamer }) })
    return [results]
      .flat()
      .map(({ text }) => text)
      .join(' ')
  }
}

async function hasGpu(): Promise<boolean> {
  const { gpu } = navigator as { gpu?: { requestAdapter: () => Promise<unknown> } }
  return Boolean(await gpu?.requestAdapter())
}

const handle = createTranscriptionService(loadModel, (reply) => postMessage(reply))
addEventListener('message', ({ data }: MessageEvent<TranscriptionRequest>) => void handle(data))
