/*
 * Finds out what was clicked on a line and runs the action that belongs to it. The actions sit in
 * modules that are imported only when a click needs them. The keys of actionBySelector also make
 * up BADGES, so a new entry there is known to isOnBadge and clickBadge alike. A click outside the
 * badges may still mean the origin of a portal or the arrow of a card.
 */
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

type BadgeAction = (outline: HierarchyEditorTreeController, node: EditorTreeNode, badge: HTMLElement) => unknown;

const actions = () => import("./badge_actions.tsx");
const editLater = () => import("./edit_later.ts");

const actionBySelector: Readonly<Record<string, () => Promise<BadgeAction>>> = {
  ".outline-tag": async () => (await actions()).showTag,
  ".outline-powerup": async () => (await actions()).showPowerup,
  ".outline-references": async () => (await actions()).showReferences,
  ".outline-hidden-children": async () => (await actions()).showHiddenChildren,
  ".outline-portal-menu": async () => (await actions()).showPortalMenu,
  ".outline-queue-switch": async () => (await import("./queue_switch.ts")).toggleEmbeddedQueueViewMode,
  ".outline-duplicates": async () => (await actions()).offerMerge,
  ".outline-option": async () => (await import("./card_arrow.ts")).switchOption,
  ".outline-scroll-to-node": async () => (await actions()).scrollToOriginal,
  ".outline-todo-dates": async () => (await import("./todo_dates.ts")).takeTodoDates,
  ".outline-code-menu": async () => (await import("./code_menu.ts")).showCodeMenu,
  ".outline-later-message": async () => (await editLater()).changeMessage,
  ".zq-edit-later--done": async () => (await editLater()).finishEditing,
  ".zq-edit-later--move": async () => (await editLater()).askWhereToMove,
};
const DATES = ".outline-task-dates";
/** Badges of features listen for clicks themselves. */
const BADGES = [".outline-badge", DATES, ...Object.keys(actionBySelector)].join();

/** A press there leaves the caret where it is. */
export function isOnBadge(target: Element): boolean {
  // closest also counts a press on something inside a badge, such as its icon.
  return target.closest(BADGES) !== null;
}

/** Does what a click on a sign of a line means. Other clicks on the line are none of its business. */
export async function clickBadge(
  event: MouseEvent,
  node: EditorTreeNode,
  outline: HierarchyEditorTreeController,
  openZib?: (zibId: string, event: MouseEvent) => void,
): Promise<void> {
  const target = event.target as Element;
  const badge = target.closest<HTMLElement>(BADGES);
  if (badge?.matches(DATES)) {
    // They are set on its page, as is how it repeats. The caret goes along.
    outline.focus.focusOn(node);
    openZib?.(node.zibId, event);
  } else if (badge) {
    // The first selector in the table that matches wins. A badge without an entry leaves load
    // undefined, and nothing happens here.
    const [, load] = Object.entries(actionBySelector).find(([selector]) => badge.matches(selector)) ?? [];
    if (load) await (await load())(outline, node, badge);
  } else if (target.closest(".outline-portal-origin")) {
    // The origin is the parent of the first line in the portal. An empty portal opens nothing.
    const [first] = node.childrenNodes;
    const origin = first && outline.notes.parentOf(first.zibId);
    if (origin) openZib?.(origin, event);
  } else if (target.closest(".card-delimiter, .is-answered-below > .outline-text")) {
    const { isOnArrowBehind, showCardMenu } = await import("./card_arrow.ts");
    // A click on the delimiter counts at once. On the text of a card answered below, the position
    // of the pointer has to decide, as the arrow is drawn behind that text.
    const isArrow = target.closest(".card-delimiter") !== null || isOnArrowBehind(target, event);
    if (isArrow) showCardMenu(outline, node, { x: event.clientX, y: event.clientY });
  }
}
