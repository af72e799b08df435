/*
 * Keeps the knowledge bases that accounts share, answers requests about them and checks who may do
 * what. Nearly every change ends in `tellMembers`, which writes the new list into the settings of
 * the accounts concerned, as if another device of theirs had stored it. That list is computed from
 * `known`, so `known` has to be changed first.
 */
import { randomUUID } from "node:crypto";
import {
  M_CREATION_OR_LAST_UNDELETE_TIME,
  type StoredDocument,
  U_LAST_UPDATE_TIME,
} from "#client/records/document_fields.ts";
import { EDIT_TIME } from "#client/storage/documents/merging/edit_times.ts";
import { KnowledgeBaseKind, type KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import type { Answer, Answers, Call } from "./answers.ts";

interface SharedKnowledgeBase {
  record: KnowledgeBaseRecord;
  users: { userId: string; role: "admin" | "edit"; name?: string }[];
  invitedEmails: string[];
}

/**
 * The one thing that is needed of the document store: to take in documents that the client then
 * gets as news.
 */
interface Documents {
  takeFromOtherDevice(owner: string, collectionName: string, documents: StoredDocument[]): void;
}

/** The knowledge bases that accounts have beside their own, and who may write in them. */
export class KnowledgeBases {
  private readonly known = new Map<string, SharedKnowledgeBase>();

  constructor(private readonly documents: Documents) {}

  /** An account's own one has the account's id. */
  isMember(id: string, userId: string): boolean {
    return id === userId || this.membersOf(id).some((user) => user.userId === userId);
  }

  /**
   * An unknown id gives an empty list, so `isMember` can ask about any id.
   */
  membersOf(id: string): SharedKnowledgeBase["users"] {
    return this.known.get(id)?.users ?? [];
  }

  /** Also for tests, which have somebody share one. */
  add(name: string, users: SharedKnowledgeBase["users"], id: string = randomUUID()): KnowledgeBaseRecord {
    const record = { _id: id, name, type: KnowledgeBaseKind.SYNCED };
    // Stored before the members are told, or their lists would lack the new one.
    this.known.set(id, { record, users, invitedEmails: [] });
    this.tellMembers(users);
    return record;
  }

  readonly answers: Answers = {
    "/knowledgebases/create": ({ userId, body: { name } }) => ({
      body: this.add(name, [{ userId: userId!, role: "admin" }]),
    }),
    "/knowledgebases/fix_kb_list": ({ userId }) => ({ body: this.listOf(userId!) }),
    "/knowledgebases/members": this.forMembers(({ users, invitedEmails }) => ({ body: { users, invitedEmails } })),
    "/knowledgebases/rename": this.forMembers((shared, { body: { name, emoji } }) => {
      // The record is replaced, not changed in place, so one that was handed out earlier keeps its
      // old name. Without an emoji in the request, the old emoji stays.
      shared.record = { ...shared.record, name, ...(emoji && { emoji }) };
      this.tellMembers(shared.users);
      return { body: {} };
    }),
    "/knowledgebases/delete": this.forMembers((shared, { userId }) => {
      // Being a member is enough for the other requests here, but not for this one.
      if (!shared.users.some((user) => user.userId === userId && user.role === "admin")) return { refuse: "FORBIDDEN" };
      this.known.delete(shared.record._id);
      // `shared` still holds the users after the removal, so they can be told that it is gone from
      // their lists.
      this.tellMembers(shared.users);
      return { body: {} };
    }),
    "/knowledgebases/leave": this.forMembers((shared, { userId }) => {
      // The old list is kept, as the one who leaves has to be told too and is no longer in the new
      // one.
      const before = shared.users;
      shared.users = before.filter((user) => user.userId !== userId);
      this.tellMembers(before);
      return { body: {} };
    }),
  };

  /**
   * Wraps an answer so that it runs for members alone and gets the knowledge base already looked
   * up.
   */
  private forMembers(answer: (shared: SharedKnowledgeBase, call: Call) => Answer): (call: Call) => Answer {
    return (call) => {
      const { userId, body } = call;
      const id: string = body.knowledgeBaseId;
      // An account's own knowledge base is not in `known` at first. The first request about it
      // adds it, with the account as admin, so that it can be renamed or shared like the others.
      if (id === userId && !this.known.has(id)) this.add("", [{ userId, role: "admin" }], id);
      const shared = this.known.get(id);
      // An unknown id and a foreign one are refused alike, so the reply does not tell which ids
      // exist.
      return shared && this.isMember(id, userId!) ? answer(shared, call) : { refuse: "FORBIDDEN" };
    };
  }

  private listOf(userId: string): KnowledgeBaseRecord[] {
    const own = [...this.known.values()].filter(({ users }) => users.some((user) => user.userId === userId));
    return own.map(({ record }) => record);
  }

  /** The list is a setting of each account. */
  private tellMembers(users: SharedKnowledgeBase["users"]): void {
    const now = Date.now();
    for (const { userId } of users) {
      // The `_id` is the same each time for one account, so this is a newer state of one setting,
      // not another setting. The current time on the value lets it count as the latest edit.
      const setting = {
        ...{ _id: `knowledgeBasesOf${userId}`, owner: userId, key: "knowledgeBases", value: this.listOf(userId) },
        ...{ [M_CREATION_OR_LAST_UNDELETE_TIME]: now, [U_LAST_UPDATE_TIME]: now, [`value${EDIT_TIME}`]: now },
      };
      this.documents.takeFromOtherDevice(userId, "user_data", [setting]);
    }
  }
}
