import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { EmbeddedSearchKind, FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { searchEngine } from "./needs.ts";

export interface EffectiveQuery {
  query: RichText;
  /** The tags that results must have. */
  typeParents: string[];
}

/**
 * What a search portal looks for. A query in the query language begins with "query:"; a filter narrows it down. Any other
 * text is searched for as it is.
 */
export interface SearchPortalQueries {
  getSearchPortalQuery(query?: RichText, options?: { dontIncludeFilter?: boolean }): EffectiveQuery;
  /** Takes the query without its marker. */
  setSearchPortalQuery(query: RichText): Promise<void>;
  /** The same. An empty one takes the filter away. */
  setSearchFilter(filter: RichText): Promise<void>;
  setSearchPortalDontIncludeNestedDescendants(isOn: boolean): Promise<void>;
  zibMatchesSearchPortal(zib: ZibObject): Promise<boolean>;

  /** What stands behind the first "#" of the query as the user wrote it. */
  firstZibIdBeingReferencedOnSearchPortalQuery(): string | null;
  firstZibBeingReferencedOnSearchPortalQuery(): Promise<ZibObject | null>;
  /** Without one, the first Zib that the text refers to. */
  firstZibBeingReferencedOnSearchPortalQueryReactive(): ZibObject | undefined;
  /** The tag whose instances the portal lists: the first that its query names, or else its own. */
  getTagForSearchPortal(): ZibObject | undefined;
  getTagForSearchPortalAsync(): Promise<ZibObject | undefined>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends SearchPortalQueries {}
}

const MARKER = "query:";
const { EMBEDDED_SEARCH_ID, FIELD_TYPE, KEY } = ZibFieldKeys;
const { SearchPortal } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.SearchPortal;

defineZibMethods<SearchPortalQueries>(
  { write: ["setSearchFilter", "setSearchPortalDontIncludeNestedDescendants"] },
  {
    getSearchPortalQuery(query, { dontIncludeFilter } = {}) {
      const kind = this[EMBEDDED_SEARCH_ID];
      const parent = kind ? this.parentZib() : undefined;
      if (kind && parent) {
        const own = queryOfEmbeddedSearch(kind, parent);
        return { query: own, typeParents: tagsInQuery(own) };
      }
      const stored = this.getPowerupPropertyAsRichText(SearchPortal, slots.Query);
      const base = RichTextStore.empty(stored) ? this.getText() : stored!;
      const filter = dontIncludeFilter ? undefined : this.getPowerupPropertyAsRichText(SearchPortal, slots.Filter);
      const own = isInQueryLanguage(base) ? withoutMarker(base) : undefined;
      // Nothing is looked for yet, and there is nothing to narrow down.
      const isBlank = own?.every((item) => typeof item === "string" && !item.trim());
      const effective =
        own && !isBlank ? [`${MARKER} (`, ...own, ...filterClause(filter), ...backlinkClause(this), ")"] : base;
      return { query: query ?? RichTextStore.clean(effective), typeParents: this.typeParentIds() };
    },
    async setSearchPortalQuery(query) {
      await this.setPowerupProperty(SearchPortal, slots.Query, withMarker(query));
      // Outside of the write, which nothing long should hold up.
      await searchEngine().run(this, { forceRun: true });
    },
    setSearchFilter(filter) {
      const value = RichTextStore.empty(filter) ? undefined : withMarker(filter);
      return this.setPowerupProperty(SearchPortal, slots.Filter, value);
    },
    setSearchPortalDontIncludeNestedDescendants(isOn) {
      return this.setPowerupPropertyAsEnum(SearchPortal, slots.DontIncludeNestedDescendants, String(isOn));
    },
    zibMatchesSearchPortal(zib) {
      return searchEngine().matches(zib, this.getSearchPortalQuery().query);
    },

    firstZibIdBeingReferencedOnSearchPortalQuery() {
      const query = this.getPowerupPropertyAsRichText(SearchPortal, slots.Query) ?? this.key ?? [];
      const at = query.findIndex((item) => typeof item === "string" && item.trimEnd().endsWith("#"));
      const next = at < 0 ? undefined : query[at + 1];
      return RichTextStore.isRichTextZibReferenceItem(next) ? next._id : null;
    },
    async firstZibBeingReferencedOnSearchPortalQuery() {
      const id = this.firstZibIdBeingReferencedOnSearchPortalQuery() ?? undefined;
      return (await getZibCollection(this.owner).findOneAsync(id)) ?? null;
    },
    firstZibBeingReferencedOnSearchPortalQueryReactive() {
      const [inText] = this.zibsBeingReferencedAsyncReactive();
      const id = this.firstZibIdBeingReferencedOnSearchPortalQuery() ?? undefined;
      return getZibCollection(this.owner).findOneAsyncReactive(id) ?? inText;
    },
    getTagForSearchPortal() {
      return getZibCollection(this.owner).findOneAsyncReactive(tagIdOf(this), { fields: { [KEY]: 1 } });
    },
    async getTagForSearchPortalAsync() {
      await this.parentZibAsync();
      return getZibCollection(this.owner).findOneAsync(tagIdOf(this));
    },
  },
);

/** What a Zib shows about itself: its instances, or what mentions it. */
export function queryOfEmbeddedSearch(kind: EmbeddedSearchKind, parent: ZibObject): RichText {
  const reference = RichTextStore.createRichTextWithSingleReference(parent);
  if (kind === EmbeddedSearchKind.TEXT_REFERENCE) return [asPhrases(parent.getKeyAsString())];
  return kind === EmbeddedSearchKind.DOCUMENT ? reference : [`${MARKER} #`, ...reference];
}

/** As it stands. One that has quotes itself is several phrases: the index knows no quotes. */
const asPhrases = (text: string): string => `"${text.replace(/["“”„]/g, '" "')}"`;

export const isInQueryLanguage = ([first]: RichText): boolean => typeof first === "string" && first.startsWith(MARKER);
/** Then its text is only a name, and not what it looks for. */
export function hasQueryOfItsOwn(portal: ZibObject): boolean {
  const stored = portal.getPowerupPropertyAsRichText(SearchPortal, slots.Query) ?? [];
  return isInQueryLanguage(stored) && !RichTextStore.empty(RichTextStore.trim(withoutMarker(stored)));
}

/** Positions are those of a text, so that references after the marker stay whole. */
const withoutMarker = (query: RichText) => RichTextStore.substring(query, MARKER.length);
const withMarker = (query: RichText) => RichTextStore.clean([MARKER, ...query]);

/** The ids of the tags named in a query: a reference after a "#". */
function tagsInQuery(query: RichText): string[] {
  const ids = query.flatMap((item, i) => {
    const before = RichTextStore.textOfItem(query[i - 1]);
    return before?.trimEnd().endsWith("#") && RichTextStore.isRichTextZibReferenceItem(item) ? item._id : [];
  });
  return [...new Set(ids)];
}

const tagIdOf = (portal: ZibObject) => tagsInQuery(portal.getSearchPortalQuery().query)[0] ?? portal.typeParentIds()[0];

const filterClause = (filter: RichText | undefined): RichText =>
  RichTextStore.empty(filter) ? [] : [" and (", ...withoutMarker(filter!), ") "];

/** Only what names the Zib around the portal as its value of a property. */
function backlinkClause(portal: ZibObject): RichText {
  const slotId = portal.getPowerupPropertyReferencedZibId(SearchPortal, slots.AutomaticBacklinkSearchPortalFor);
  const slot = slotId ? getZibCollection(portal.owner).findOneAsyncReactive(slotId) : undefined;
  if (!slot) return [];
  const isSingle = slot[FIELD_TYPE] === FieldType.SINGLE_SELECT;
  const test = isSingle
    ? ` slot single_select is "${portal.parent}"`
    : ` slot multi_select contains [ "${portal.parent}" ] `;
  return [" and (", ...RichTextStore.createRichTextWithSingleReference(slot), test, ")"];
}
