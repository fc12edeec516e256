import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startPackageRegistry } from '../../host/testing/startPackageRegistry.ts'
import { testBuild } from '../harness/testBuild.ts'
import { changeHostSettings } from './copyWorld.ts'
import type { Place } from './place.ts'
import { installClaudeAlone } from './standInAgent.ts'

export type AgentRegistry = Awaited<ReturnType<typeof startAgentRegistry>>

/**
 * Points npm and the host at a local package registry. Its packages are the practice agent under other names:
 * Claude with its adapter, Qwen, and Scout, which the registry's index lists and which requires a sign-in.
 */
export async function startAgentRegistry(place: Place) {
  const registry = await startPackageRegistry()
  const agent = join((await testBuild()).hostDir, 'practiceAgent.js')
  // This prefix makes npm put the commands of global packages into `place.bin`.
  writeFileSync(
    join(place.home, '.npmrc'),
    `registry=${registry.address}\nprefix=${place.folder}\nupdate-notifier=false\naudit=false\nprefer-online=true\n`,
  )
  changeHostSettings(place, { acpRegistryUrl: registry.indexUrl })

  function publish(name: string, command: string, version: string, first = '') {
    const script = `${first}\nPRACTICE_VERSION=${version} exec '${process.execPath}' '${agent}' "$@"`
    registry.publish(name, version, script, { bin: { [command]: 'main.sh' } })
  }
  const publishQwen = (version: string, first?: string) =>
    publish('@qwen-code/qwen-code', 'qwen', version, first)
  function publishScout(version: string) {
    publish('scout-agent', 'scout', version)
    const npx = {
      package: `scout-agent@${version}`,
      env: { PRACTICE_ACCOUNT: join(place.home, 'scout-account') },
    }
    const about = { version, authors: ['The Makers'], license: 'MIT', website: 'https://makers.example' }
    registry.list([
      {
        ...about,
        id: 'scout',
        name: 'Scout',
        description: 'Finds its way through code that it has never seen.',
        distribution: { npx },
      },
      { id: 'damaged' },
      {
        ...about,
        id: 'snake',
        name: 'Snake',
        description: 'An agent written in Python.',
        distribution: { uvx: { package: 'snake' } },
      },
    ])
  }
  const publishAdapterOfClaude = (first?: string) =>
    publish('@agentclientprotocol/claude-agent-acp', 'claude-agent-acp', '0.5.0', first)
  publish('@anthropic-ai/claude-code', 'claude', '2.0.0')
  publishAdapterOfClaude()
  publishQwen('1.0.0')
  publishScout('1.0.0')
  return { publishAdapterOfClaude, publishQwen, publishScout }
}

/**
 * Installs Claude as most users have it: without the adapter that connects it to the host. New threads use it,
 * and the host installs the adapter with the first message, which takes some seconds. With `failsOnce`, the
 * first installation fails. Use it as the option `prepare`.
 */
export async function offerAdapterOfClaude(place: Place, { failsOnce = false } = {}): Promise<void> {
  const { publishAdapterOfClaude } = await startAgentRegistry(place)
  // The host tries out what it has installed, so this runs at the end of the first installation.
  const mark = join(place.folder, 'adapter-of-claude')
  const end = failsOnce ? 'echo The disk is full. >&2; exit 1' : 'true'
  publishAdapterOfClaude(`test -e '${mark}' || { touch '${mark}'; sleep 2; ${end}; }`)
  installClaudeAlone(place)
}
