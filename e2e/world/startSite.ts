/*
 * Serves two fixed pages and a download on a free loopback port, so several sites can run at once.
 * The controls on the start page have fixed positions and report their result in the page title.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

const PAGES: Record<string, string> = {
  '/': `<title>Bakery shop</title><h1 id="top">Bakery</h1>
    <p>Fresh <b>bread</b> every day, and more bread on Sundays.</p>
    <a href="/cart" target="_blank" style="position: absolute; top: 150px; left: 20px">Cart</a>
    <input style="position: absolute; top: 200px; left: 20px; width: 200px; height: 40px"
      oninput="document.title = this.value">
    <button style="position: absolute; top: 260px; left: 20px; width: 200px; height: 40px"
      onclick="document.title = confirm('Really order?') ? 'Ordered' : 'Kept'">Order</button>
    <input type="file" style="position: absolute; top: 320px; left: 20px; width: 200px; height: 40px"
      onchange="document.title = this.files[0].name">`,
  '/cart': '<title>Cart</title><h1 id="cart">Cart</h1><p>Two loaves of bread.</p>',
}

/** Starts a small local site, like one that a developer is working on. Close it when done. */
export async function startSite() {
  const site = createServer(({ url = '' }, response) => {
    if (url === '/prices') response.setHeader('content-disposition', 'attachment; filename="prices.csv"')
    response.setHeader('content-type', 'text/html; charset=utf-8')
    // The whole URL must match, so `/cart?a=1` is a 404. `/prices` has no page and gets the
    // fallback text as its file, and unknown addresses get the same text with status 404.
    response.statusCode = url === '/prices' || PAGES[url] ? 200 : 404
    response.end(PAGES[url] ?? 'rye,4\n')
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(site.address() as AddressInfo).port}/`,
    close: () => void site.close(),
  }
}
