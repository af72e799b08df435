import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

const { EMBEDDED_SEARCH_ID } = ZibFieldKeys;
const WITHOUT_KIND = 999_999;

/** By the id of the list: what the tag had when this page showed it first. */
const viewsAtFirst = new Map<string, ReadonlySet<string>>();

/**
 * Notes of older versions list all tables and lists of a tag on its page. Those that were made since the page was first shown come
 * first, so that nobody has to look for them, and after them those that stand nearby.
 */
export async function getTagViewSearchResults(list: ZibObject): Promise<ZibObject[]> {
  const tag = await list.parentZibAsync();
  const kindOf = (view: ZibObject) => view[EMBEDDED_SEARCH_ID] || WITHOUT_KIND;
  const found = (await tag?.allSearchPortalsDisplayingThisTag()) ?? [];
  const views = found.toSorted((one, other) => kindOf(one) - kindOf(other));
  const known = viewsAtFirst.get(list._id);
  if (!known) {
    viewsAtFirst.set(list._id, new Set(views.map(({ _id }) => _id)));
    return views;
  }
  const isNear = ({ parent }: ZibObject) => parent === list._id || parent === list.parent;
  const others = views.filter((view) => !isNear(view));
  return [
    ...others.filter(({ _id }) => !known.has(_id)),
    ...views.filter(isNear),
    ...others.filter(({ _id }) => known.has(_id)),
  ];
}
