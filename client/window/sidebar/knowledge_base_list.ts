/*
 * Builds the menu rows of the known knowledge bases and lets the user put them in order. Both ways
 * of moving a row work out a new list of ids from the order on show: a key press stores it at
 * once, a drag keeps it in draggedOrder until the pointer is released. As inOrder takes
 * draggedOrder before the stored setting, the rows follow the pointer while nothing is written
 * yet.
 */
import type { KeyboardEvent, PointerEvent } from "react";
import { followPointer } from "#client/editor/outline/pointer/pointer_gesture.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { KnowledgeBaseKind, type KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import type { MenuOption } from "#client/ui/popups/menu.tsx";
import { knownKnowledgeBases, switchKnowledgeBase } from "../open_knowledge_base.ts";

const { knowledgeBasesOrder } = UserDataStore;

/** What the list shows while a row is dragged. It is stored when that is dropped. */
const draggedOrder = new ReactiveVar<string[] | undefined>(undefined, Object.is, "draggedKnowledgeBases");

/** Reactive. The first rows of their menu. They are put in order by dragging, or with Alt and an arrow key. */
export function knowledgeBaseList(): MenuOption[] {
  const known = inOrder();
  const isLocal = ({ type }: KnowledgeBaseRecord) => type === KnowledgeBaseKind.LOCAL_ONLY;
  // The set has two members only if local and other ones are mixed. With one kind alone, the same
  // description on each row would tell nothing apart.
  const areSomeLocal = new Set(known.map(isLocal)).size > 1;
  return known.map((record) => {
    const { _id, name } = record;
    return {
      // The account's own one has none until somebody gives it one.
      label: name || translate("My notes"),
      description: areSomeLocal
        ? isLocal(record)
          ? translate("Only on this computer")
          : translate("In your account")
        : undefined,
      isSelected: _id === currentKnowledgeBaseId(),
      action: () => void switchKnowledgeBase(_id),
      onPointerDown: (event) => pressRow(event, _id),
      onKeyDown: (event) => moveByKey(event, _id),
    };
  });
}

/** New ones come last. */
function inOrder(): KnowledgeBaseRecord[] {
  const order = draggedOrder.get() ?? knowledgeBasesOrder.get();
  // An id without a stored place gets the one past the end. The sort is stable, so several of
  // these keep the order in which they are known: with b, a stored and a, b, c known, the rows are
  // b, a, c.
  const placeOf = ({ _id }: KnowledgeBaseRecord) => (order.includes(_id) ? order.indexOf(_id) : order.length);
  return knownKnowledgeBases().toSorted((one, other) => placeOf(one) - placeOf(other));
}

const idsInOrder = () => inOrder().map(({ _id }) => _id);
/**
 * The place counts in the list without the moved id: a put at 1 in a, b, c gives b, c first and
 * then b, a, c.
 */
const moved = (ids: string[], id: string, place: number) => ids.filter((each) => each !== id).toSpliced(place, 0, id);

/** The menu takes the focus along, as with any arrow key. */
function moveByKey({ altKey, key }: KeyboardEvent, id: string): void {
  const ids = idsInOrder();
  const place = ids.indexOf(id) + (key === "ArrowDown" ? 1 : -1);
  // Above the first row and below the last one there is no id, so the move ends there instead of
  // wrapping around.
  const isMove = altKey && (key === "ArrowDown" || key === "ArrowUp") && ids[place] !== undefined;
  if (isMove) void knowledgeBasesOrder.set(moved(ids, id, place), NOT_FOR_UNDO);
}

const DRAG_AFTER_PX = 8;
const TOUCH = { holdMs: 250, tolerancePx: 5 };

/** A finger that moves at once wants to scroll. */
function pressRow({ nativeEvent: press, currentTarget: row }: PointerEvent<HTMLElement>, id: string): void {
  if (press.button !== 0) return;
  if (press.pointerType !== "touch") {
    drag(press, row.parentElement!, id);
    return;
  }
  const touch = new AbortController();
  const { signal } = touch;
  const holding = setTimeout(() => {
    // Only a listener that is not passive may prevent the default. Without it the browser would
    // scroll and cancel the pointer in the middle of the drag.
    addEventListener("touchmove", (event) => event.preventDefault(), { signal, passive: false });
    drag(press, row.parentElement!, id);
  }, TOUCH.holdMs);
  const giveUpIfMoved = ({ clientX, clientY }: globalThis.PointerEvent) => {
    if (Math.hypot(clientX - press.clientX, clientY - press.clientY) > TOUCH.tolerancePx) clearTimeout(holding);
  };
  // Lifting the finger early must stop the timer too, or a plain tap would begin a drag after it
  // has ended.
  signal.addEventListener("abort", () => clearTimeout(holding));
  addEventListener("pointermove", giveUpIfMoved, { signal });
  for (const end of ["pointerup", "pointercancel"]) addEventListener(end, () => touch.abort(), { signal });
}

function drag(press: globalThis.PointerEvent, menu: HTMLElement, id: string): void {
  const ids = idsInOrder();
  // Measured once, before any row moves. The places stay fixed while the rows change under the
  // pointer, so the target does not flicker. The menu's other entries come after these rows and
  // are cut off.
  const rows = [...menu.children].slice(0, ids.length).map((row) => row.getBoundingClientRect());
  followPointer(press, menu, {
    threshold: DRAG_AFTER_PX,
    begin: () => true,
    move(x, y) {
      const place = rows.findIndex(
        ({ left, right, top, bottom }) => left <= x && x <= right && top <= y && y <= bottom,
      );
      // Each step starts from the ids at the press, so steps do not add up. Outside the rows, or
      // over its own place, the stored order shows again.
      draggedOrder.set(place < 0 || ids[place] === id ? undefined : moved(ids, id, place));
      return false;
    },
    end(isReleased) {
      const order = draggedOrder.getNonReactive();
      // Stored before the dragged order is cleared, as the list then falls back to the setting. A
      // cancelled drag stores nothing.
      if (isReleased && order) void knowledgeBasesOrder.set(order, NOT_FOR_UNDO);
      draggedOrder.set(undefined);
    },
  });
}
