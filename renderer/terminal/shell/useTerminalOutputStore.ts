import { create } from 'zustand'
import { TerminalOutputBuffer } from './TerminalOutputBuffer.ts'

const MAX_OUTPUT_LENGTH = 256 * 1024

type TerminalOutputs = {
  appendOutput: (terminalId: string, text: string) => void
  clearOutput: (terminalId: string) => void
  readTail: (terminalId: string, length: number) => string
}

const buffers = new Map<string, TerminalOutputBuffer>()

/** Stores the output of terminals for views that are opened later. Open views receive the output directly. */
export const useTerminalOutputStore = create<TerminalOutputs>()(() => ({
  appendOutput: (terminalId, text) => {
    let buffer = buffers.get(terminalId)
    if (!buffer) buffers.set(terminalId, (buffer = new TerminalOutputBuffer(MAX_OUTPUT_LENGTH)))
    buffer.append(text)
  },
  clearOutput: (terminalId) => {
    buffers.delete(terminalId)
  },
  readTail: (terminalId, length) => buffers.get(terminalId)?.readTail(length) ?? '',
}))
