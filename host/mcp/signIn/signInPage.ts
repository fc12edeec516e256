/*
 * Answers the browser's last request of a login with a small HTML page: status 200 and a fixed
 * text if the outcome is authorized, otherwise 400 and the failure message.
 */
import type { ServerResponse } from 'node:http'
import type { SignInEnd } from './signIns.ts'

/** Shows in the browser whether the login has succeeded, after the service has redirected it back. */
export function showSignInPage(response: ServerResponse, outcome: SignInEnd): void {
  const isGood = outcome.status === 'authorized'
  const title = isGood ? 'You are signed in' : 'The sign-in failed'
  // The message may come from `error_description` in the address that the browser requested, so it
  // must be escaped before it goes into the HTML.
  const text = isGood
    ? 'You can close this page. If Quorvane asks for its address, copy it from the address bar.'
    : escapeHtml(outcome.message)
  response.writeHead(isGood ? 200 : 400, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
    'referrer-policy': 'no-referrer',
    'cache-control': 'no-store',
  })
    .end(`<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<meta name="color-scheme" content="light dark"><title>${title}</title>
<style>body{font:14px/1.5 system-ui,sans-serif;max-width:24rem;margin:20vh auto;padding:0 1rem}h1{font-size:1.25rem}</style>
<h1>${title}</h1><p>${text}</p></html>`)
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
/**
 * Replaces everything in one pass, so the `&` of an inserted entity isn't escaped again.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => ENTITIES[character]!)
