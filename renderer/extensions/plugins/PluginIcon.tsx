/*
 * Requests a plugin's artwork from the plugin host once the icon scrolls into view. Until then,
 * `useLoaded` receives false in place of a key. `PluginGlyph` fills the same frame while there is
 * no image, so the layout doesn't shift when one arrives.
 */
import { useEffect, useRef, useState } from 'react'
import type { PluginCatalogAction } from '../../contracts/records/extensions/plugin.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { usePluginHost } from './host/pluginHost.tsx'
import { PluginGlyph } from './PluginGlyph.tsx'
import { usePluginsStore } from './usePluginsStore.ts'

export type PluginArtworkTarget = Extract<PluginCatalogAction, { action: 'artwork' }>['target']

type Props = {
  /** The name of a plugin or of a catalog entry. */
  pluginId: string
  /** The plugin's folder on its host. */
  pluginRoot?: string
  /** The location of the image, if it isn't part of an installed plugin. */
  target?: PluginArtworkTarget
  /** Must include the size. */
  className?: string
}

/** Shows a plugin's own image, which is loaded when the icon becomes visible. */
export function PluginIcon({ pluginId, pluginRoot, target, className = 'size-8' }: Props) {
  const host = usePluginHost()
  const element = useRef<HTMLSpanElement>(null)
  // Finds the scope in which this very installation is listed. Both name and root have to match,
  // since plugins of the same name can be listed in several scopes. On a remote host, the path
  // comes from the host itself. The selector returns a string or undefined, so unrelated changes
  // of the store cause no rendering.
  const projectFsPath = usePluginsStore(({ pluginsByScope }) =>
    !pluginRoot
      ? undefined
      : host.isRemote
        ? host.projectFsPath
        : Object.keys(pluginsByScope).find((key) =>
            pluginsByScope[key]?.some(({ name, root }) => name === pluginId && root === pluginRoot),
          ),
  )
  // An explicit `target` takes precedence over the installed plugin. The path is left out entirely
  // if none was found.
  const wanted: PluginArtworkTarget = target ?? {
    type: 'plugin',
    pluginName: pluginId,
    ...(projectFsPath && { projectFsPath }),
  }
  const [isInSight, setInSight] = useState(false)
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => {
      // An observer also reports when it starts, even if the element is out of sight.
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      // Being seen once is enough. Scrolling away doesn't reset the state, so the image stays.
      observer.disconnect()
      setInSight(true)
    })
    if (element.current) observer.observe(element.current)
    return () => observer.disconnect()
  }, [])
  const { value: dataUrl, change } = useLoaded(isInSight && [wanted], async () => {
    const { artwork } = await host.pluginCatalog({ action: 'artwork', version: 1, target: wanted })
    // Anything but a base64 PNG data URL counts as having no image, which leaves the glyph in
    // place.
    return artwork?.dataUrl?.startsWith('data:image/png;base64,') ? artwork.dataUrl : undefined
  })

  // If the browser can't decode the image, `onError` passes undefined to `change`, so that the
  // glyph shows instead of a broken image.
  return (
    <span
      ref={element}
      aria-hidden
      className={`@container-size grid shrink-0 place-items-center overflow-hidden rounded-[15%] ${className}`}
    >
      {dataUrl ? (
        <img
          alt=""
          draggable={false}
          decoding="async"
          src={dataUrl}
          className="size-full object-contain"
          onError={() => change(undefined)}
        />
      ) : (
        <PluginGlyph pluginId={pluginId} />
      )}
    </span>
  )
}
