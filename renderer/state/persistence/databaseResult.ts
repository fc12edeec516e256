/**
 * Resolves with the result of an IndexedDB request. `failed` is the error message if the browser gives none.
 */
export function databaseResult<T>(
  request: IDBRequest<T>,
  failed = "The browser's database failed.",
): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error(failed))
  })
}
