import { ref } from 'vue'
import type { SessionRecord } from '#libs/records'
import { forgetCluster, listClusters, rememberCluster, updateClusterName } from '#core/window/desktop'
import { SessionStore } from '#core/session/session-store'
import { awaitSessionMigration } from '#core/session/session-migration'

export interface RecentSessionRow {
  hostname: string
  username: string
  color: string
  last_connected_timestamp: number
}

interface DeletedSession extends SessionRecord {
  lastSeen: number
  color?: string
  name?: string
}

const UNDO_MS = 5000

/** The saved sessions as rows, newest first. A removal can be undone for a short time. */
export function createRecentSessions() {
  const rows = ref<RecentSessionRow[]>([])
  const recentlyDeleted = ref(false)
  let deleted: DeletedSession | null = null
  let undoTimer: ReturnType<typeof setTimeout> | undefined

  async function load(): Promise<void> {
    await awaitSessionMigration()
    const [sessions, clusters] = await Promise.all([SessionStore.list(), listClusters()])
    rows.value = sessions
      .map(({ host, username }) => {
        const cluster = clusters.find((entry) => entry.host === host)
        return {
          hostname: host,
          username,
          color: cluster?.color ?? '',
          last_connected_timestamp: Math.floor((cluster?.lastSeen ?? 0) / 1000),
        }
      })
      .toSorted((a, b) => b.last_connected_timestamp - a.last_connected_timestamp)
  }

  async function remove(host: string): Promise<void> {
    const [session, clusters] = await Promise.all([SessionStore.get(host), listClusters()])
    const cluster = clusters.find((entry) => entry.host === host)
    deleted = session && { ...session, lastSeen: 0, ...cluster }
    // A removal is a sign-out of the cluster for the whole application.
    await SessionStore.remove(host, true)
    await forgetCluster(host)
    await load()
    recentlyDeleted.value = deleted !== null
    clearTimeout(undoTimer)
    undoTimer = setTimeout(forget, UNDO_MS)
  }

  async function undo(): Promise<void> {
    if (!deleted) return
    const { lastSeen, color, name, ...session } = deleted
    clearTimeout(undoTimer)
    forget()
    await SessionStore.save({ ...session, lastSeen })
    await rememberCluster(session.host, lastSeen, color)
    // A plain browser keeps the name with the session; the desktop brings it back by itself.
    if (name) await updateClusterName(session.host, name)
    await load()
  }

  function forget(): void {
    deleted = null
    recentlyDeleted.value = false
  }

  return { rows, recentlyDeleted, load, remove, undo, dispose: () => clearTimeout(undoTimer) }
}
