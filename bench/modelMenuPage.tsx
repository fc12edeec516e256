/*
 * Renders one open-ended test case, a model menu with 100 models for each provider, and sets the
 * global function with which a script outside the page times it. That function must be called
 * before the event that it should measure.
 */
import { createRoot } from 'react-dom/client'
import '../renderer/theme/theme.css'
import { ModelMenu } from '../renderer/agents/menu/ModelMenu.tsx'
import '../renderer/composer/providerModules.ts'
import { testCapabilities } from '../renderer/agents/testAgent.ts'
import { PROVIDER_KINDS } from '../renderer/contracts/records/agents/providerKind.ts'

declare global {
  /** Returns the milliseconds from the next event of this type until the menu has this many options. */
  var timeUntilOptions: (type: string, count: number) => Promise<number>
}

const providers = [...PROVIDER_KINDS, 'acp-generic:one', 'acp-generic:two'].map((kind) => {
  // Every odd index gets a `z`, as in `model-z-1`, so typing that letter leaves 50 models of each
  // provider.
  const models = Array.from({ length: 100 }, (_, index) => `${index % 2 ? 'model-z' : 'model'}-${index}`)
  return { kind, label: kind, capabilities: testCapabilities(models, { fastModels: models.slice(0, 20) }) }
})

createRoot(document.body.appendChild(document.createElement('div'))).render(
  <div style={{ paddingTop: 500 }}>
    <ModelMenu
      providers={providers}
      currentAgentKind="pi"
      currentModel="model-50"
      onChange={() => undefined}
    />
  </div>,
)

globalThis.timeUntilOptions = async (type, count) => {
  const { timeStamp } = await new Promise<Event>((resolve) =>
    addEventListener(type, resolve, { once: true, capture: true }),
  )
  // Looks once per frame for an option that states the expected size of the list.
  while (!document.querySelector(`[aria-setsize="${count}"]`)) await new Promise(requestAnimationFrame)
  // The timer runs after the work of the current frame, so that painting the options is counted
  // too.
  await new Promise((resolve) => setTimeout(resolve))
  return performance.now() - timeStamp
}
