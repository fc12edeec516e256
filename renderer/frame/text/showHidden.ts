/** They turn the letters after them around, so that code reads otherwise than it runs. No language needs them there. */
const TURNING = /[\u202a-\u202e\u2066-\u2069]/g
/** Nobody sees these. What joins letters or parts words in some scripts is not among them. */
const HIDDEN =
  // oxlint-disable-next-line no-control-regex -- they are what it looks for
  /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f\u00ad\u180e\u200b\u2060-\u2064\ufeff\u{e0000}-\u{e007f}]|\r(?!\n)/gu

/** Code with a visible sign in place of each character that changes how it looks. Every place in it stays what it was. */
export const showTurning = (code: string): string => code.replace(TURNING, '\ufffd')

/** The same for what is about to run: it must not hold more than is seen. */
export const showHidden = (code: string): string => showTurning(code).replace(HIDDEN, '\ufffd')
