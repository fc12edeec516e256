/**
 * Characters that reverse the direction of the text after them, so that code reads differently from how it
 * runs. No language needs them in code.
 */
const TURNING = /[\u202a-\u202e\u2066-\u2069]/g
/** Characters that are invisible, or look like spaces but aren't spaces for the shell. */
const HIDDEN =
  // oxlint-disable-next-line no-control-regex -- they are what it looks for
  /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f\u00ad\u115f\u1160\u180e\u200b\u2028\u2029\u2060-\u2065\u206a-\u206f\u2800\u3164\ufeff\uffa0\ufff9-\ufffb\u{e0000}-\u{e007f}]|\r(?!\n)/gu
/**
 * Characters that some scripts and emojis need between other characters. Between ASCII characters, they are
 * only used to hide something.
 */
// oxlint-disable-next-line no-control-regex -- the range is ASCII
const STRAY_JOINER = /(?<![^\0-\x7f])[\u034f\u061c\u200c-\u200f]+(?![^\0-\x7f])/g

/**
 * Replaces characters that reverse the text direction by a visible sign. The length stays the same, so
 * positions in the code remain valid.
 */
export const showTurning = (code: string): string => code.replace(TURNING, '\ufffd')

/** Like `showTurning`, but also replaces invisible characters. For code that the user is about to run. */
export const showHidden = (code: string): string =>
  showTurning(code)
    .replace(HIDDEN, '\ufffd')
    .replace(STRAY_JOINER, (joiners) => '\ufffd'.repeat(joiners.length))
