/** The result of a request to the browser's database. `failed` stands in where the browser gives no reason. */
export function answerOf<T>(request: IDBRequest<T>, failed = "The browser's database failed."): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error(failed))
  })
}
