import type { Store } from '../store/openStore.ts'

/*
 * Notes of a removed project are kept under its folder's path. If the user adds the folder again, the new
 * project, which has another id, gets them back.
 */

export function storeFormerNotes(store: Store, projectId: string, formerPath: string): void {
  store
    .prepare(`UPDATE project_notes SET record = json_set(record, '$.formerPath', ?) WHERE project_id = ?`)
    .run(formerPath, projectId)
}

export function restoreFormerNotes(store: Store, projectId: string, path: string): void {
  store
    .prepare(
      `UPDATE project_notes
       SET project_id = ?1, record = json_remove(json_set(record, '$.projectId', ?1), '$.formerPath')
       WHERE rowid = (
         SELECT rowid FROM project_notes WHERE record ->> 'formerPath' = ?2
         ORDER BY record ->> 'updatedAt' DESC LIMIT 1)`,
    )
    .run(projectId, path)
}

/** Deletes notes whose project disappeared without being removed by the user. */
export function forgetLostNotes(store: Store): void {
  store
    .prepare(
      `DELETE FROM project_notes
       WHERE record ->> 'formerPath' IS NULL AND project_id NOT IN (SELECT id FROM projects)`,
    )
    .run()
}
