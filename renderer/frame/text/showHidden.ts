/** They turn the letters after them around, so that code reads otherwise than it runs. No language needs them there. */
const TURNING = /[\u202a-\u202e\u2066-\u2069]/g
/** Nobody sees these, or they look like blanks to everybody but the shell. */
const HIDDEN =
  // oxlint-disable-next-line no-control-regex -- they are what it looks for
  /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f\u00ad\u115f\u1160\u180e\u200b\u2028\u2029\u2060-\u2065\u206a-\u206f\u2800\u3164\ufeff\uffa0\ufff9-\ufffb\u{e0000}-\u{e007f}]|\r(?!\n)/gu
/** Some scripts and emojis need these between their characters. Among English letters they only hide. */
// oxlint-disable-next-line no-control-regex -- the range is ASCII
const STRAY_JOINER = /(?<![^\0-\x7f])[\u034f\u061c\u200c-\u200f]+(?![^\0-\x7f])/g

/** Code with a visible sign in place of each character that changes how it looks. Every place in it stays what it was. */
export const showTurning = (code: string): string => code.replace(TURNING, '\ufffd')

/** The same for what is about to run: it must not hold more than is seen. */
export const showHidden = (code: string): string =>
  showTurning(code)
    .replace(HIDDEN, '\ufffd')
    .replace(STRAY_JOINER, (joiners) => '\ufffd'.repeat(joiners.length))
