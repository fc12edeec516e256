/*
 * Renders two agents that report icon addresses, against a fake host that delivers one image and
 * fails for the other. One must end up as a mask, the other as a letter.
 */
import { afterEach, expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { AgentProviderIcon } from './AgentProviderIcon.tsx'

afterEach(stopFakeHosts)

it("loads the icon of a registry agent through the host, or shows the agent's initial", async () => {
  startFakeHost({
    fetchImage({ url }: { url: string }) {
      if (url.includes('gone')) throw new Error('Not found.')
      return { dataUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' }
    },
  })
  const { container } = await render(
    <>
      <AgentProviderIcon
        kind="acp-registry:snake"
        icon="https://agents.dev/snake.svg"
        fallbackLabel="Snake"
      />
      <AgentProviderIcon kind="acp-registry:owl" icon="https://agents.dev/gone.svg" fallbackLabel="Owl" />
    </>,
  )
  const mask = () => container.querySelector<HTMLElement>('.quorvane-provider-icon__mask')?.style.maskImage
  // Polls because the image loads after the first render. The mask uses a blob address, not the
  // reported one.
  await expect.poll(mask).toMatch(/^url\("blob:/)
  // Finds the first letter in the document. The snake stands before the owl, so a letter for it
  // would give "S".
  await expect.poll(() => container.querySelector('[data-letter]')?.getAttribute('data-letter')).toBe('O')
})
