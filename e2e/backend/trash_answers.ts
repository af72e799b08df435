/*
 * Answers a client's requests about a knowledge base's trash from the documents the test backend
 * holds: a page of removed notes, latest removal first, and the notes and cards needed to bring
 * chosen ones back. Both answers pass one membership check and read the store afresh, so no state
 * is kept between pages: the client sends back the time it was given last.
 */
import { CardFieldKeys } from "#client/records/card_fields.ts";
import { DELETED_AT, type StoredDocument } from "#client/records/document_fields.ts";
import type { Answers } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

const PAGE_SIZE = 500;

/** What members of a knowledge base have removed, whichever device it was written on. */
export function trashAnswers(backend: TestBackend): Answers {
  // The spread comes first, so the owner and removal time set here win over fields of the same
  // name in the document.
  const removed = (owner: string, collectionName: string): StoredDocument[] =>
    [...backend.documentsOf(owner, collectionName).storedById.values()].flatMap(({ state: { doc, removedAt } }) =>
      removedAt ? { ...doc, owner, [DELETED_AT]: removedAt } : [],
    );
  const forMembers = (answer: (owner: string, body: any) => object): Answers[string] => {
    return ({ userId, body }) =>
      backend.knowledgeBases.isMember(body.knowledgeBaseId, userId!)
        ? { body: answer(body.knowledgeBaseId, body) }
        : { refuse: "FORBIDDEN" };
  };
  return {
    "/trash/page": forMembers((owner, { beforeDeletedAt = Number.POSITIVE_INFINITY }) => {
      const timeOf = (zib: StoredDocument) => zib[DELETED_AT] as number;
      const older = removed(owner, "quanta")
        .filter((zib) => timeOf(zib) < beforeDeletedAt)
        .sort((a, b) => timeOf(b) - timeOf(a));
      const hasMore = older.length > PAGE_SIZE;
      // What was removed at one time is never parted.
      const lastTime = hasMore ? timeOf(older[PAGE_SIZE - 1]!) : null;
      // If the 500th and 501st notes both went at time 40, both are sent, so a page may exceed
      // PAGE_SIZE. The next request asks for times strictly below 40 and would miss the 501st
      // otherwise.
      const deletedZib = hasMore ? older.filter((zib) => timeOf(zib) >= lastTime!) : older;
      return { deletedZib, nextBeforeDeletedAt: lastTime, hasMore };
    }),
    "/trash/restore_data": forMembers((owner, { zibIds, includeCards }) => ({
      deletedZib: removed(owner, "quanta").filter(({ _id }) => zibIds.includes(_id)),
      deletedCards: includeCards
        ? removed(owner, "cards").filter((card) => zibIds.includes(card[CardFieldKeys.ZIB_ID]))
        : [],
    })),
  };
}
