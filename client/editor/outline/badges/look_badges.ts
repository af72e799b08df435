/*
 * Draws the small elements that a line or portal row carries beside its text. Nothing here listens
 * for clicks: buttons are told apart by class names and data attributes. The drawing functions
 * change a row in place and first take away what an earlier call left, while the make functions
 * return a button for the caller to place. Badges of a line are appended one after the other, so
 * the order of the checks is their order on screen.
 */
import { translate } from "#client/runtime/translate.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import type { ShortcutActionId } from "../../keys/default_keys.ts";
import { keyHintOf } from "../../keys/key_bindings.ts";
import type { LineLook } from "../notes/notes_port.ts";
import "./badges.css";

/** At the right end of a line, as far as its look tells. What counts references adds its own. */
export function drawBadges(row: HTMLElement, look: LineLook, before: LineLook | undefined): void {
  const { tags, powerups, hiddenChildren, isForLater, laterMessage, isCode, codeLanguage, isRightOption, taskDates } =
    look;
  // Whoever draws a row again must pass its earlier look, or the old badges stay and the new ones
  // are added beside them. The mark sits on the outermost element of a badge, and what is inside
  // goes with it.
  if (before) for (const old of row.querySelectorAll("[data-look-badge]")) old.remove();
  // An empty language counts as none and shows the words for plain text.
  if (isCode) addBadge(row, "outline-code-menu", codeLanguage || translate("Plain text"));
  if (taskDates) addBadge(row, "outline-task-dates", taskDates).classList.toggle("is-overdue", look.isOverdue === true);
  if (tags || powerups) {
    // Tags and powerups share one marked group, so their own elements need no mark. Each keeps its
    // id or code in its data, as names alone need not be unique.
    const group = addBadge(row, "outline-tags", "");
    for (const { id, name } of tags ?? []) addText(group, "outline-tag", name).dataset.tagId = id;
    for (const { code, name } of powerups ?? []) addText(group, "outline-powerup", name).dataset.code = code;
  }
  // Three cases: undefined draws no button, false offers to mark the line as right, and true shows
  // it as pressed.
  if (isRightOption !== undefined) {
    const button = makeButton("outline-option", isRightOption ? translate("Right answer") : translate("Mark as right"));
    button.ariaPressed = String(isRightOption);
    // Set by hand, since makeButton does not mark what it makes; without it the next drawing would
    // leave this button behind.
    button.dataset.lookBadge = "";
    row.append(button);
  }
  // Zero draws nothing, just as undefined does; 3 gives "+3".
  if (hiddenChildren) {
    const badge = addBadge(row, "outline-hidden-children", `+${hiddenChildren}`);
    badge.title = translate("{{count, number}} hidden here", { count: hiddenChildren });
    badge.dataset.test = "Hidden Children Container";
  }
  if (isForLater) {
    const badge = addBadge(row, "outline-for-later", "");
    // The title repeats the whole message, for where the badge has no room for it.
    if (laterMessage) addText(badge, "outline-later-message", laterMessage).title = laterMessage;
    badge.append(
      actionButton(
        "zq-edit-later--done",
        translate("Done Editing"),
        "Edit Later Done Editing Button",
        "ToggleEditLater",
      ),
      actionButton("zq-edit-later--move", translate("Move"), "Edit Later Move Button", "MoveZib"),
    );
  }
}

/** In the heading of a portal. */
export function makePortalButton(): HTMLElement {
  // Has no mark of a look badge, so drawBadges leaves it in place.
  const button = makeButton("outline-portal-menu", "⋯");
  button.ariaLabel = translate("Portal");
  button.dataset.test = "Portal Toolbar";
  return button;
}

/** Above the lines of a portal whose cards can be practised there. */
export function drawQueueSwitch(row: HTMLElement, isQueue: boolean): void {
  // Removed first in either case, so that repeated calls leave one switch at most, and false
  // leaves none.
  row.querySelector(".outline-queue-switch")?.remove();
  row.classList.toggle("is-queue", isQueue);
  if (isQueue) row.prepend(makeQueueSwitch(translate("Embedded Flashcards: Switch to View Mode")));
}

/** The outline hears of clicks on it. */
export function makeQueueSwitch(text: string): HTMLElement {
  const button = makeButton("outline-queue-switch", text);
  button.id = "hierarchy-editor__embedded-queue-mode-toggle";
  return button;
}

/** Stands in a portal whose lines the outline shows elsewhere. */
export function drawDuplicateNotice(row: HTMLElement, kind: "portal" | "searchPortal" | undefined): void {
  row.querySelector(".outline-duplicate-notice")?.remove();
  // With the old notice gone, undefined just clears the row.
  if (!kind) return;
  const [duplicateKind, message] =
    kind === "portal"
      ? [translate("Portal"), translate("Same portal cannot be rendered twice in a document.")]
      : [translate("Search Portal"), translate("Same search portal cannot be rendered twice in a document.")];
  const notice = document.createElement("div");
  notice.className = "outline-duplicate-notice";
  const heading = document.createElement("b");
  heading.textContent = translate("Duplicate {{duplicateKind}} Found:", { duplicateKind });
  // The message is appended as a string and so becomes a text node; the spaces keep it apart from
  // the heading and the button.
  notice.append(heading, ` ${message} `, makeButton("outline-scroll-to-node", translate("Scroll to Node")));
  row.prepend(notice);
}

/**
 * For direct parts of a row: the mark lets the next drawBadges find and remove them. Parts inside
 * a badge use addText.
 */
function addBadge(row: HTMLElement, className: string, text: string): HTMLElement {
  const badge = addText(row, className, text);
  badge.dataset.lookBadge = "";
  return badge;
}

function addText(parent: HTMLElement, className: string, text: string): HTMLElement {
  const element = parent.appendChild(document.createElement("span"));
  element.className = className;
  element.textContent = text;
  return element;
}

function actionButton(className: string, text: string, test: string, action: ShortcutActionId): HTMLElement {
  const button = makeButton(className, text);
  button.dataset.test = test;
  const keys = keyHintOf(action);
  // An action without keys gets no title.
  if (keys) button.title = keysToText(keys);
  return button;
}

/** The keyboard has commands for the same. */
function makeButton(className: string, text: string): HTMLElement {
  const button = document.createElement("button");
  // A button is of type submit by default and would send a form around it.
  button.type = "button";
  button.className = className;
  button.textContent = text;
  // Keeps the button out of the Tab order, while a click still reaches it.
  button.tabIndex = -1;
  return button;
}
