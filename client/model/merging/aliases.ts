/*
 * Keeps further names on the record of a Zib. Reading goes through getAliases, which leaves out
 * malformed entries, and the methods that change one alias build a new list from that and hand it
 * to setAliases. An entry that isAlias rejects is therefore gone from the record after such a
 * change. Deleting an alias also deals with the references and tags that used it.
 */
import type { RichText } from "#client/records/rich_text.ts";
import { type ZibAlias, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** Further names of a Zib. A reference can show one of them in place of the key. */
export interface Aliases {
  getAliases(): ZibAlias[];
  getAliasById(aliasId: string): ZibAlias | undefined;
  setAliases(aliases: readonly ZibAlias[]): Promise<void>;
  /** Answers the id of the new alias. */
  addAlias(text?: string | RichText): Promise<string>;
  setAlias(aliasId: string, text: string | RichText): Promise<void>;
  deleteAlias(aliasId: string): Promise<void>;
  /** Nothing for an empty text and for the Zib's own. */
  getOrCreateAliasWithText(text: RichText): Promise<ZibAlias | undefined>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Aliases {}
}

/** By which people know it, the first one at the front. */
export const namesOf = (zib: ZibObject): string[] => [
  zib.getKeyAsString().trim(),
  ...zib.getAliases().map(({ alias }) => {
    // An alias may be a bare string or rich text. Both end up as trimmed plain text, like the key.
    const name = typeof alias === "string" ? alias : RichTextStore.toString(alias, { knowledgeBaseId: zib.owner });
    return name.trim();
  }),
];

const { ALIASES, TYPE_PARENT_ALIAS_MAP } = ZibFieldKeys;

defineZibMethods<Aliases>(
  { write: ["setAliases", "addAlias", "setAlias", "deleteAlias", "getOrCreateAliasWithText"] },
  {
    getAliases() {
      dependOnFields(this, ALIASES);
      return (this[ALIASES] ?? []).filter(isAlias);
    },
    getAliasById(aliasId) {
      return this.getAliases().find((entry) => entry.aliasId === aliasId);
    },
    async setAliases(aliases) {
      // An empty list is stored as an absent field. The copy keeps the record from sharing its
      // array with the caller.
      await this.update({ [ALIASES]: aliases.length > 0 ? [...aliases] : undefined });
      await this.markTemplateInstanceAsChangedAfterCreation();
    },
    async addAlias(text = "") {
      const aliasId = generateId();
      await this.setAliases([...this.getAliases(), { aliasId, alias: text }]);
      return aliasId;
    },
    async setAlias(aliasId, text) {
      const aliases = this.getAliases();
      // The entry keeps its place and its id, so whatever refers to the alias by id shows the new
      // text.
      await this.setAliases(aliases.map((entry) => (entry.aliasId === aliasId ? { ...entry, alias: text } : entry)));
    },
    async deleteAlias(aliasId) {
      // Has to happen before the alias is removed, while its words can still be found under the
      // id.
      await (await import("./reference_words.ts")).keepWordsOfAlias(this, aliasId);
      await this.setAliases(this.getAliases().filter((entry) => entry.aliasId !== aliasId));
      const ofTags = Object.entries(this[TYPE_PARENT_ALIAS_MAP] ?? {});
      // Tags that chose this alias lose their entry. From { t1: "x", t2: "y" }, deleting "x"
      // leaves { t2: "y" }, and deleting "y" after that removes the whole map. If no tag used the
      // alias, nothing more is written.
      const kept = ofTags.filter(([, id]) => id !== aliasId);
      if (kept.length === ofTags.length) return;
      await this.update({ [TYPE_PARENT_ALIAS_MAP]: kept.length > 0 ? Object.fromEntries(kept) : undefined });
    },
    async getOrCreateAliasWithText(text) {
      // Texts are compared as trimmed plain strings, whether they are stored as strings or as rich
      // text.
      const plain = (value: RichText | string | undefined | null) =>
        (typeof value === "string" ? value : RichTextStore.toString(value, { knowledgeBaseId: this.owner })).trim();
      const wanted = plain(text);
      if (!wanted || wanted === plain(this.key)) return undefined;
      const existing = this.getAliases().find((entry) => plain(entry.alias) === wanted);
      // An alias with the same words is reused, so asking twice gives the same id. A new one keeps
      // its rich text and is only trimmed.
      return existing ?? this.getAliasById(await this.addAlias(RichTextStore.trim(text)));
    },
  },
);

/** Records from elsewhere may hold anything. */
const isAlias = (entry: ZibAlias | null | undefined): entry is ZibAlias =>
  typeof entry?.aliasId === "string" && (typeof entry.alias === "string" || Array.isArray(entry.alias));
