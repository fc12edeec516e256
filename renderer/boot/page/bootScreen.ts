/**
 * Covers the page until the client renders, reloads it for a new build, and reports if the client can't
 * start. This code is part of the page, because the client's own files may be the ones that are missing.
 */
export function bootScreen() {
  const isServed = location.protocol === 'http:' || location.protocol === 'https:'
  const isSidePanel = new URLSearchParams(location.search).get('surface') === 'chat-sidebar'
  const screen = document.getElementById('quorvane-boot')
  const status = document.getElementById('quorvane-boot-status')
  const retry = document.getElementById('quorvane-boot-retry')
  const root = document.getElementById('root')
  if (!isServed || isSidePanel || !screen || !status || !retry || !root) return

  /** The texts for loading, checking for updates, a failure, and the reload button. */
  const TEXTS: Record<string, [string, string, string, string]> = {
    en: ['Loading…', 'Checking for updates…', 'Failed to load', 'Reload'],
    es: ['Cargando…', 'Buscando actualizaciones…', 'No se pudo cargar', 'Recargar'],
    ru: ['Загрузка…', 'Проверка обновлений…', 'Не удалось загрузить', 'Перезагрузить'],
    uk: ['Завантаження…', 'Перевірка оновлень…', 'Не вдалося завантажити', 'Перезавантажити'],
    'zh-cn': ['正在加载…', '正在检查更新…', '加载失败', '重新加载'],
    ja: ['読み込み中…', '更新を確認中…', '読み込めませんでした', '再読み込み'],
    'pt-br': ['Carregando…', 'Procurando atualizações…', 'Falha ao carregar', 'Recarregar'],
    de: ['Wird geladen…', 'Suche nach Updates…', 'Laden fehlgeschlagen', 'Neu laden'],
    fr: ['Chargement…', 'Recherche de mises à jour…', 'Échec du chargement', 'Recharger'],
    ko: ['불러오는 중…', '업데이트 확인 중…', '불러오지 못했습니다', '새로고침'],
    pl: ['Ładowanie…', 'Sprawdzanie aktualizacji…', 'Nie udało się wczytać', 'Załaduj ponownie'],
    vi: ['Đang tải…', 'Đang kiểm tra bản cập nhật…', 'Không tải được', 'Tải lại'],
    tr: ['Yükleniyor…', 'Güncellemeler denetleniyor…', 'Yüklenemedi', 'Yeniden yükle'],
  }
  const STALE_BUILD_TEXTS = [
    'Failed to fetch dynamically imported module',
    'error loading dynamically imported module',
    'Importing a module script failed',
    'Unable to preload CSS',
  ]
  const RELOAD_MARK = 'quorvane:stale-build-reload'
  const RELOAD_QUERY = '__quorvane_reload'
  const build = document.querySelector<HTMLMetaElement>('meta[name="quorvane-build-version"]')?.content ?? ''
  const texts = chooseTexts()
  const workers = isSecureContext
    ? (navigator.serviceWorker as ServiceWorkerContainer | undefined)
    : undefined

  let isReady = false
  let isRecovering = false
  let isFileMissing = false
  let registration: ServiceWorkerRegistration | undefined
  let bootTimer: ReturnType<typeof setInterval> | undefined
  let recoveryTimer: ReturnType<typeof setTimeout> | undefined

  function chooseTexts() {
    let locale = navigator.language || 'en'
    try {
      const stored = JSON.parse(localStorage.getItem('quorvane-shared-settings') ?? '{}') as {
        locale?: unknown
      }
      if (typeof stored.locale === 'string' && stored.locale !== 'system') locale = stored.locale
    } catch {
      // If the settings can't be read, the browser's language is used.
    }
    const wanted = locale.toLowerCase()
    const language = (code: string) => code.split('-')[0]
    const alike = Object.keys(TEXTS).find((code) => language(code) === language(wanted))
    return TEXTS[wanted] ?? TEXTS[alike ?? 'en']!
  }

  function show(state: 'loading' | 'updating' | 'failed') {
    screen!.hidden = false
    screen!.dataset.state = state
    screen!.setAttribute('aria-busy', String(state !== 'failed'))
    status!.textContent = texts[{ loading: 0, updating: 1, failed: 2 }[state]]!
    retry!.hidden = state !== 'failed'
  }

  // Use the page's background, because the client hasn't applied its theme yet.
  screen.style.background = document.documentElement.style.backgroundColor
  show('loading')
  new MutationObserver(finish).observe(root, { childList: true })
  // The rest of this function handles missing files and new builds. This is only needed in browsers, because
  // a desktop window restarts together with its host.
  if (globalThis.quorvaneHost) return
  retry.textContent = texts[3]
  retry.addEventListener('click', () => recover(true))
  bootTimer = setInterval(() => {
    // While files are still loading, the network may only be slow. So don't report a failure yet, but let the
    // user reload.
    if (isLoadingFiles()) retry.hidden = false
    else show('failed')
  }, 20_000)

  /**
   * Whether files that are needed at start are still loading. The page lists them, and the browser records
   * each one that has arrived.
   */
  function isLoadingFiles() {
    const files = [...document.querySelectorAll<HTMLLinkElement>('link[rel="modulepreload"]')]
    return !isFileMissing && files.some(({ href }) => performance.getEntriesByName(href).length === 0)
  }

  function finish() {
    if (!root!.firstElementChild || isRecovering) return
    isReady = true
    clearInterval(bootTimer)
    screen!.hidden = true
    const address = new URL(location.href)
    if (!address.searchParams.has(RELOAD_QUERY)) return
    address.searchParams.delete(RELOAD_QUERY)
    history.replaceState(history.state, '', address)
  }

  /**
   * Reloads the page. Without a service worker, first waits until the server answers, because the browser's
   * error page would replace this one otherwise.
   */
  async function reload() {
    while (!workers?.controller) {
      const answer = await fetch(location.pathname, { method: 'HEAD', cache: 'no-store' }).catch(
        () => undefined,
      )
      if (answer && answer.status < 500) break
      await new Promise((resume) => setTimeout(resume, 2000))
    }
    const address = new URL(location.href)
    address.searchParams.set(RELOAD_QUERY, String(Date.now()))
    location.replace(address)
  }

  function reloadWithin(delay: number) {
    isRecovering = true
    show('updating')
    clearInterval(bootTimer)
    clearTimeout(recoveryTimer)
    recoveryTimer = setTimeout(() => void reload(), delay)
  }

  function recover(isManual = false) {
    if (isRecovering) return
    let last = Number(new URLSearchParams(location.search).get(RELOAD_QUERY))
    try {
      last = Math.max(last, Number(sessionStorage.getItem(RELOAD_MARK)))
    } catch {
      // If storage is blocked, the time of the last reload is only in the page's address. It is needed to
      // prevent endless reloads.
    }
    if (!isManual && Date.now() - last < 60_000) return show('failed')
    try {
      sessionStorage.setItem(RELOAD_MARK, String(Date.now()))
    } catch {
      // If storage is blocked, only the page's address will contain the time of this reload.
    }
    // Give a new service worker time to reload the page first. Without a worker, for example because the
    // host's certificate isn't trusted, reload immediately.
    reloadWithin(registration || workers?.controller ? 8000 : 0)
    registration?.update().catch(() => undefined)
  }

  /**
   * Whether the page has unsaved text. Check this before showing the boot screen. The browser would only ask
   * the user at the reload, when the boot screen already covers the text.
   */
  const holdsUnsavedText = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))

  /**
   * Called when a file of the build couldn't be loaded. If the host is only unreachable, the client requests
   * the file again later. If the host serves another build, the file will never arrive, so the page has to
   * reload.
   */
  async function recoverFromOtherBuild() {
    const page = await fetch('/', { cache: 'no-store' }).catch(() => undefined)
    const html = page?.ok ? await page.text().catch(() => '') : ''
    const isOtherBuild = html.includes('quorvane-build-version') && !html.includes(`"${build}"`)
    if (isOtherBuild && !holdsUnsavedText()) recover()
  }

  const isStale = (failure: unknown) => {
    const { message = '' } =
      typeof failure === 'string' ? { message: failure } : ((failure ?? {}) as Partial<Error>)
    return STALE_BUILD_TEXTS.some((text) => String(message).includes(text))
  }
  addEventListener('quorvane:recover-stale-build', (event) => {
    event.preventDefault()
    recover()
  })
  addEventListener('vite:preloadError', () => void recoverFromOtherBuild())
  addEventListener(
    'error',
    (event) => {
      const { target } = event
      if (target instanceof HTMLScriptElement || target instanceof HTMLLinkElement) {
        const address = target instanceof HTMLLinkElement ? target.href : target.src
        if (!address.includes('/assets/')) return
        isFileMissing = true
        void recoverFromOtherBuild()
        return
      }
      if (isReady) return // The client handles its own errors.
      const { error, message } = event as Partial<ErrorEvent>
      if (!isStale(error ?? message)) return show('failed')
      event.preventDefault()
      recover()
    },
    true,
  )
  addEventListener('unhandledrejection', (event) => {
    if (isReady) return
    if (!isStale(event.reason)) return show('failed')
    event.preventDefault()
    recover()
  })

  if (!workers) return
  const activateWaiting = () => registration?.waiting?.postMessage({ type: 'activate-build' })
  function watchInstalling() {
    registration?.installing?.addEventListener('statechange', activateWaiting)
    activateWaiting()
  }
  function checkActiveBuild() {
    activateWaiting()
    const { active, installing, waiting } = registration ?? {}
    if (active && !installing && !waiting && !build.startsWith('__')) {
      active.postMessage({ type: 'check-build', version: build })
    }
  }
  async function check() {
    if (document.hidden || !navigator.onLine) return
    if (registration) activateWaiting()
    else {
      registration =
        (await workers!.getRegistration('/')) ??
        (await workers!.register('/service-worker.js', { scope: '/', updateViaCache: 'none' }))
      registration.addEventListener('updatefound', watchInstalling)
      watchInstalling()
    }
    await registration.update()
    checkActiveBuild()
  }
  const checkQuietly = () => void check().catch(() => undefined)
  workers.addEventListener('message', ({ data, ports }) => {
    const { type, version } = (data ?? {}) as { type?: unknown; version?: unknown }
    if (type !== 'quorvane-build-activated' || !ports[0]) return
    if (version !== build) {
      // Don't reload while the page has unsaved text, which would be lost. Don't answer the service worker
      // either. It then keeps the files of this page's build, and asks again later.
      if (holdsUnsavedText()) return
      reloadWithin(8000)
    }
    ports[0].postMessage({ version: build, path: location.pathname, hash: location.hash })
  })
  // The browser would hold the worker's messages back until the whole page has loaded.
  workers.startMessages()
  checkQuietly()
  addEventListener('pageshow', checkQuietly)
  addEventListener('online', checkQuietly)
  document.addEventListener('visibilitychange', checkQuietly)
}
