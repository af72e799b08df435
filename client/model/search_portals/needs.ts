import type { RichText } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

interface SearchOptions {
  portal: ZibObject;
  numResults: number;
  /** Only Zibs with one of these tags, if any are given. */
  tagIds: string[];
}

/** Answers queries and fills search portals. Where none is loaded nothing is found. */
// Filled in client/search/portals/provide_search_portals.ts
export const searchEngine = service<{
  /** For a query in the query language. */
  findMatches(query: RichText, portal: ZibObject): Promise<ZibObject[]>;
  matches(zib: ZibObject, query: RichText): Promise<boolean>;
  /** For words and references. */
  search(text: RichText, options: SearchOptions): Promise<ZibObject[]>;
  /** Some Zibs are never shown as results. Embedded searches leave out a few more. */
  mayBeShown(zib: ZibObject, portal: ZibObject): boolean;
  /** Puts the present results into the portal. Without `forceRun` only when they may have changed. */
  run(portal: ZibObject, options: { forceRun?: boolean }): Promise<void>;
}>("searchEngine", {
  findMatches: async () => [],
  matches: async () => false,
  search: async () => [],
  mayBeShown: () => true,
  async run() {},
});
