/*
 * A speech model in the format of real ones, but tiny. It recognizes whether a recording is a low or a high
 * tone, and transcribes it as "A low tone" or "A high tone".
 */

const MEL_BINS = 80
/** The words that the model can write. Vocabularies of speech models contain "Ġ" in place of a space. */
const WORDS = ['ĠA', 'Ġlow', 'Ġhigh', 'Ġtone']
const [END, START, NO_TIMES] = ['<|endoftext|>', '<|startoftranscript|>', '<|notimestamps|>']
const TOKENS = [...WORDS, END, START, NO_TIMES]
const MAY_FOLLOW: Record<string, string[]> = {
  [NO_TIMES]: ['ĠA'],
  ĠA: ['Ġlow', 'Ġhigh'],
  Ġlow: ['Ġtone'],
  Ġhigh: ['Ġtone'],
  Ġtone: [END],
}

/** Returns the model's files by their paths in its repository. */
export function toneModelFiles(): Record<string, string | Buffer> {
  const generation = {
    decoder_start_token_id: TOKENS.indexOf(START),
    eos_token_id: TOKENS.indexOf(END),
    no_timestamps_token_id: TOKENS.indexOf(NO_TIMES),
    max_length: 16,
  }
  const documents = {
    'config.json': {
      model_type: 'whisper',
      is_encoder_decoder: true,
      max_source_positions: 1500,
      d_model: MEL_BINS,
      decoder_layers: 0,
      encoder_layers: 0,
    },
    'generation_config.json': generation,
    'preprocessor_config.json': {
      feature_extractor_type: 'WhisperFeatureExtractor',
      processor_class: 'WhisperProcessor',
      feature_size: MEL_BINS,
      sampling_rate: 16_000,
      chunk_length: 30,
      n_fft: 400,
      hop_length: 160,
      n_samples: 480_000,
      nb_max_frames: 3000,
    },
    'tokenizer_config.json': { tokenizer_class: 'WhisperTokenizer' },
    'tokenizer.json': {
      added_tokens: [END, START, NO_TIMES].map((content) => ({
        id: TOKENS.indexOf(content),
        content,
        special: true,
      })),
      normalizer: null,
      pre_tokenizer: { type: 'ByteLevel' },
      post_processor: null,
      decoder: { type: 'ByteLevel' },
      model: { type: 'BPE', vocab: Object.fromEntries(WORDS.map((word, id) => [word, id])), merges: [] },
    },
  }
  return {
    ...Object.fromEntries(Object.entries(documents).map(([path, value]) => [path, JSON.stringify(value)])),
    'onnx/encoder_model.onnx': encoder(),
    'onnx/decoder_model_merged.onnx': decoder(),
  }
}

/** Computes how loud each pitch is on average over the whole recording. */
const encoder = () =>
  model(
    input('input_features', FLOAT),
    node('ReduceMean', ['input_features'], 'loudness', { axes: [2] }),
    node('Transpose', ['loudness'], 'last_hidden_state', { perm: [0, 2, 1] }),
    output('last_hidden_state'),
  )

/**
 * Predicts the next word. The last word decides which words may follow. Between "low" and "high", the louder
 * half of the pitches decides.
 */
function decoder(): Buffer {
  const grammar = TOKENS.map((last) => TOKENS.map((next) => (MAY_FOLLOW[last]?.includes(next) ? 1000 : 0)))
  const hearing = Array.from({ length: MEL_BINS }, (_, bin) =>
    TOKENS.map((token) => Number(token === (bin < MEL_BINS / 2 ? 'Ġlow' : 'Ġhigh'))),
  )
  return model(
    input('input_ids', INT64),
    input('encoder_hidden_states', FLOAT),
    weights('grammar', grammar),
    weights('hearing', hearing),
    node('Gather', ['grammar', 'input_ids'], 'allowed'),
    node('MatMul', ['encoder_hidden_states', 'hearing'], 'heard'),
    node('Add', ['allowed', 'heard'], 'logits'),
    output('logits'),
  )
}

/*
 * The code below writes a model file in the ONNX format, which is a protocol buffer. Most numbers in this
 * code are the ids that the ONNX schema gives to fields and types.
 */

const [FLOAT, INT64, LIST_OF_INTEGERS] = [1, 7, 7]

const model = (...graph: Buffer[]) =>
  Buffer.concat([integer(1, 8), bytes(8, integer(2, 13)), bytes(7, bytes(2, 'tones'), ...graph)])

const typed = (name: string, type: number) => [bytes(1, name), bytes(2, bytes(1, integer(1, type)))]
const input = (name: string, type: number) => bytes(11, ...typed(name, type))
const output = (name: string) => bytes(12, ...typed(name, FLOAT))

function weights(name: string, rows: number[][]): Buffer {
  const values = Buffer.from(new Float32Array(rows.flat()).buffer)
  const shape = [integer(1, rows.length), integer(1, TOKENS.length)]
  return bytes(5, ...shape, integer(2, FLOAT), bytes(8, name), bytes(9, values))
}

function node(operator: string, from: string[], to: string, lists: Record<string, number[]> = {}): Buffer {
  const attributes = Object.entries(lists).map(([name, list]) =>
    bytes(5, bytes(1, name), ...list.map((value) => integer(8, value)), integer(20, LIST_OF_INTEGERS)),
  )
  return bytes(1, ...from.map((name) => bytes(1, name)), bytes(2, to), bytes(4, operator), ...attributes)
}

const integer = (field: number, value: number) => Buffer.from([...varint(field * 8), ...varint(value)])

function bytes(field: number, ...parts: (string | Buffer)[]): Buffer {
  const body = Buffer.concat(parts.map((part) => Buffer.from(part)))
  return Buffer.concat([Buffer.from([...varint(field * 8 + 2), ...varint(body.length)]), body])
}

const varint = (value: number): number[] =>
  value < 128 ? [value] : [128 + (value % 128), ...varint(value >> 7)]
