/*
 * Gives a Zib a child that is a search portal, at most one of each kind, and fills it at once. The
 * call takes a lock named after the Zib, looks through its children, writes the portal and then
 * has the search engine run it. The kind decides the order of the results and whether the portal
 * keeps plain text or a query as its key.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { EmbeddedSearchKind, PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toStringAsync } from "../rich_text/plain_text.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { searchEngine } from "./needs.ts";
import { queryOfEmbeddedSearch } from "./queries.ts";

/** The search portals that a Zib shows about itself, as its last children. */
export interface EmbeddedSearches {
  /** Nothing when there is one of that kind already. */
  addEmbeddedSearch(kind: EmbeddedSearchKind): Promise<ZibObject | undefined>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends EmbeddedSearches {}
}

const { COLLAPSED_PORTAL, EMBEDDED_SEARCH_ID, KEY, PORTAL_TYPE, SEARCH_PORTAL_ORDER, TYPE } = ZibFieldKeys;
const { DailyDocument, EditLater, Todo } = BuiltInPowerupCode;
const { CREATION_DATE, FLAT_LIST } = SearchPortalOrder;

defineZibMethods<EmbeddedSearches>(
  {},
  {
    addEmbeddedSearch(kind) {
      // Looking and creating must be one step. Two calls at the same time would otherwise both
      // find no portal and make two; with the lock the second sees the first one's portal and
      // returns undefined.
      return withLock(`addEmbeddedSearch:${this.owner}:${this._id}`, async () => {
        const children = await this.childrenZibAsync();
        if (children.some((child) => child[EMBEDDED_SEARCH_ID] === kind)) return undefined;
        const isOfText = kind === EmbeddedSearchKind.TEXT_REFERENCE;
        const name = isOfText ? [await toStringAsync(this.key, { knowledgeBaseId: this.owner })] : undefined;
        // On other than daily documents the spread of false adds no field.
        const portal = await writeGuarantee("addEmbeddedSearch", () =>
          createChildZib(this, {
            [TYPE]: ZibType.PORTAL,
            [PORTAL_TYPE]: PortalType.SEARCH_PORTAL,
            [EMBEDDED_SEARCH_ID]: kind,
            [SEARCH_PORTAL_ORDER]: isTagList(this, kind) ? FLAT_LIST : CREATION_DATE,
            [KEY]: name ?? queryOfEmbeddedSearch(kind, this),
            ...(this.hasPowerup(DailyDocument) && { [COLLAPSED_PORTAL]: true }),
          }),
        );
        // Run once the write is over but still under the lock.
        await searchEngine().run(portal, { forceRun: true });
        return portal;
      });
    },
  },
);

/** To-dos and lines for later are wanted with what stands around them. */
function isTagList(parent: ZibObject, kind: EmbeddedSearchKind): boolean {
  if (kind === EmbeddedSearchKind.DEPRECATED_ALL_TAG_VIEWS) return true;
  // A to-do tag's TYPE_CHILD portal thus gets CREATION_DATE, while another tag's gets FLAT_LIST.
  const isWantedInPlace = parent.representsPowerup(Todo) || parent.representsPowerup(EditLater);
  return kind === EmbeddedSearchKind.TYPE_CHILD && !isWantedInPlace;
}
