/** Where the build's files lie: at the site's root if the served page says so, else beside the page. */
export function buildAssetBase(): '/' | './' {
  const isServed = location.protocol === 'http:' || location.protocol === 'https:'
  const meta = document.head.querySelector<HTMLMetaElement>('meta[name="quorvane-build-asset-base"]')
  return isServed && meta?.content === '/' ? '/' : './'
}
