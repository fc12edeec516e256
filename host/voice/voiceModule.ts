import { hostname } from 'node:os'
import type { HexVoiceResult } from '../../renderer/contracts/records/hosts/hexVoice.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'

/** Reports that this host has no speech engine. Dictation runs in the client. */
export function createVoiceModule(): HostModule {
  return {
    procedures: [
      procedure('hexVoice', ({ action }): HexVoiceResult => {
        if (action === 'cancel') return { kind: 'cancelled' }
        if (action !== 'setup') return { kind: 'error', code: 'unsupported' }
        const engine = {
          state: 'unsupported',
          source: null,
          version: null,
          availableVersion: '',
          downloadBytes: null,
        } as const
        const { platform, arch } = process
        return { kind: 'setup', setup: { hostName: hostname(), platform, arch, engine, preparation: null } }
      }),
    ],
  }
}
