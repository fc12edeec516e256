/*
 * Describes the rows for dictation and the microphone. The stored transcription backend decides
 * which engine rows are offered, while the rows without a condition are there for either backend.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * Anything but `hex` counts as built-in, so a further backend would get the built-in rows unless
 * this test changes. The store is read on each call, so a switch of backend counts from the next
 * check on.
 */
const isBuiltIn = () => useSharedSettingsStore.getState().audio.transcriptionBackend !== 'hex'

/**
 * `isBuiltIn` is passed as a function and not called here; a call would fix the answer at the time
 * the module loads.
 */
export const AUDIO_ROWS = defineRows('audio', {
  showVoiceInputButton: {
    title: msg('Show the dictation button'),
    description: msg('A microphone in every composer.'),
    keywords: 'voice input speech',
  },
  microphoneDevice: {
    title: msg('Microphone'),
    description: msg('The device that dictation listens to.'),
    keywords: 'input',
  },
  testMicrophone: {
    title: msg('Test the microphone'),
    description: msg('Speak, and watch the level.'),
    keywords: 'meter volume',
  },
  voiceInputLanguage: {
    title: msg('Dictation language'),
    description: msg('The language that you speak.'),
    keywords: 'voice speech',
  },
  transcriptionBackend: {
    title: msg('Transcription'),
    description: msg('Where speech is converted to text.'),
    keywords: 'voice backend engine',
  },
  voiceInputModel: {
    title: msg('Speech model'),
    description: msg('Downloaded on first use. The larger one is slower and more accurate.'),
    keywords: 'voice size',
    isOffered: isBuiltIn,
  },
  useWebGpu: {
    title: msg('Use the graphics card'),
    description: msg('Faster, where this device allows it.'),
    keywords: 'gpu webgpu',
    isOffered: isBuiltIn,
  },
  hexModel: {
    title: msg('Host voice engine'),
    description: msg('Turns speech into text on the host.'),
    keywords: 'model install',
    // The exact opposite of the two rows above: with `hex`, this row is offered and the speech
    // model and graphics card rows are hidden.
    isOffered: () => !isBuiltIn(),
  },
  testDictation: {
    title: msg('Test dictation'),
    description: msg('Try these settings. Nothing is sent to an agent.'),
    keywords: 'voice speech',
  },
})
