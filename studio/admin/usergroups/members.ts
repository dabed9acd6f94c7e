import { address } from '#components/format/address'
import { refusalOf, type Refusal } from '#components/form/refusal'
import { listOf, type Row } from '#components/format/row'
import { useList, type ListReading } from '#components/reading/use-list'
import { ClusterSocket, isNoAnswer } from '#core/cluster/cluster-socket'
import { textOf } from '#libs/values'

export interface Member {
  readonly guid: string
  /** The member's record. It is missing if it can't be read, as for somebody who no longer exists: still a member. */
  readonly user?: Row
}

export interface Members extends ListReading<Member> {
  /** Adds a user to this group, even if the page shows another by now, or is gone. Answers why it was refused. */
  add(user: Member, group: string): Promise<Refusal | undefined>
  /** Asks the cluster to remove a member, and leaves the list on the page as it is. `path` is that of the list. */
  remove(member: Member, path: string): Promise<unknown>
}

/** The number of members that are asked for before the page may do something else. */
const PORTION = 100

/** The members of the group with this guid; none while it is empty. */
export function useMembers(group: () => string): Members {
  const known = new Map<string, Member>()

  async function memberOf(guid: string): Promise<Member> {
    const member = known.get(guid) ?? (await read(guid))
    if (member.user) known.set(guid, member)
    return member
  }

  async function read(guid: string): Promise<Member> {
    try {
      return { guid, user: await ClusterSocket.request<Row>('GET', address`users/${guid}`) }
    } catch (error) {
      // A missing answer says nothing about this user, so the list is read again as a whole.
      if (isNoAnswer(error)) throw error
      return { guid }
    }
  }

  const pathOf = (guid: string) => guid && address`_system/usergroups/${guid}/users`
  const members = useList<Member>({
    path: () => pathOf(group()),
    async read(at) {
      const guids = [...new Set(listOf(await ClusterSocket.request('GET', at)).map(textOf))]
      const found: Promise<Member>[] = []
      for (const guid of guids) {
        found.push(memberOf(guid))
        if (found.length % PORTION === 0) await new Promise((resolve) => setTimeout(resolve))
      }
      return Promise.all(found)
    },
  })

  async function add(user: Member, to: string): Promise<Refusal | undefined> {
    let refusal: Refusal | undefined
    async function request(path: string): Promise<void> {
      try {
        await ClusterSocket.request('POST', `${path}/add`, { body: { user_guid: user.guid } })
      } catch (error) {
        refusal = refusalOf(error)
        throw error
      }
    }
    if (to === group()) await members.change(`add ${user.guid}`, request, (all) => [...all, user])
    else await request(pathOf(to)).catch(() => {})
    return refusal
  }

  const remove = ({ guid }: Member, path: string) => ClusterSocket.request('DELETE', `${path}/${address`${guid}`}`)
  return Object.assign(members, { add, remove })
}

/** The text of a member that a search looks in. */
export const textOfMember = ({ guid, user }: Member): string =>
  user ? [user.username, user.email, user.firstname, user.lastname].map(textOf).join(' ') : guid

/** The full name, as "Ines Duarte"; empty unless the user has both names. */
export const fullName = ({ firstname, lastname }: Row): string =>
  firstname && lastname ? `${textOf(firstname)} ${textOf(lastname)}` : ''
