/** Copies values stored under the product's former name. The old keys are kept for older versions. */
export function renameStoredKeys() {
  try {
    const former = 'embervale'
    const oldKeys = Object.keys(localStorage).filter((key) => key.startsWith(former))
    for (const oldKey of oldKeys) {
      const newKey = `quorvane${oldKey.slice(former.length)}`
      const value = localStorage.getItem(oldKey)
      if (value !== null && localStorage.getItem(newKey) === null) localStorage.setItem(newKey, value)
    }
  } catch {
    // The client uses its defaults if there is no storage.
  }
}
