/*
 * Drives popup contents through the real `openPopups` map and the real focus manager; just the
 * question to the user is mocked. A test sets contents, queues the answers, closes, then reads
 * back the map, the callbacks or the focus. The map belongs to the module and outlives a test, so
 * it is emptied after each one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { FocusContext } from "#client/records/focus_id.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { FocusManager } from "../focus/focus_manager.ts";
import { confirmUser } from "./confirm_user.tsx";
import {
  closePopup,
  isPopupOpen,
  leavePopups,
  openPopups,
  PopupHostId,
  setCloseQuestion,
  setPopupContent,
} from "./popup_hosts.ts";

// Vitest lifts this above the imports, so `popup_hosts.ts` gets the mock too.
vi.mock("./confirm_user.tsx", () => ({ confirmUser: vi.fn() }));
/**
 * Serves a single question and has to be queued before the close that asks it. With nothing queued
 * the mock gives undefined, which `closePopup` takes as a refusal.
 */
const answer = (isAccepted: boolean) => vi.mocked(confirmUser).mockResolvedValueOnce(isAccepted);

afterEach(() => openPopups.clearAllIncludingDeps());

test("a popup with something to lose closes only after consent", async () => {
  const onClose = vi.fn();
  setPopupContent("draft", { onClose });
  setCloseQuestion("Throw the draft away?");
  answer(false);
  await closePopup();
  expect(isPopupOpen()).toBe(true);
  expect(onClose).not.toHaveBeenCalled();
  answer(true);
  await closePopup(false, true);
  expect(isPopupOpen()).toBe(false);
  expect(onClose).toHaveBeenCalledExactlyOnceWith({ closedWithCancel: true });
});

test("consent to close one content never closes the one that came meanwhile", async () => {
  setPopupContent("draft");
  setCloseQuestion("Throw the draft away?");
  answer(true);
  const closing = closePopup();
  // `closePopup` has run as far as its wait for the answer, so this replaces the entry while the
  // question is open. The yes then meets another entry than the one it was asked for, and nothing
  // is deleted.
  setPopupContent("next step");
  await closing;
  expect(openPopups.get("global")?.content).toBe("next step");
});

test("closing with the focus restored gives path and caret back, also after several contents in a row", async () => {
  const path = [{ type: FocusContext.RichTextEditor }];
  FocusManager.takeFocus(path, { anchor: 7, focus: 7 });
  setPopupContent("one");
  FocusManager.takeFocus([{ type: FocusContext.Popup }]);
  // The popup has the focus by now, but "two" takes over what "one" had remembered, so the editor
  // and caret 7 come back.
  setPopupContent("two");
  await closePopup(true);
  expect(FocusManager.getFocusedElementId()).toEqual(path);
  expect(FocusManager.getFocusProps()).toMatchObject({ anchor: 7, focus: 7 });
});

test("whoever waits for a content hears when it is replaced, and closing from the callback is harmless", async () => {
  const heard: string[] = [];
  setPopupContent("one", {
    onContentRemoved: () => heard.push("removed"),
    onClose: ({ closedWithCancel }) => heard.push(`cancelled ${closedWithCancel}`),
  });
  // The entry is deleted before `onClose` runs, so the inner call finds no popup and returns at
  // once.
  setPopupContent("two", { onClose: () => void closePopup() });
  expect(heard).toEqual(["removed", "cancelled true"]);
  await closePopup();
  expect(isPopupOpen()).toBe(false);
});

test("nothing takes the place of a popup whose work is running, nor stands above it to look something up", async () => {
  let isRunning = true;
  setPopupContent("import", { mayCancel: () => !isRunning });
  const onClose = vi.fn();
  setPopupContent("settings", { onClose });
  // The lookup host is empty, yet it is refused as well: for this host a held popup in any host
  // counts.
  setPopupContent("commands", { onClose }, PopupHostId.LOOKUP);
  expect(openPopups.entries().map(([, { content }]) => content)).toEqual(["import"]);
  // Each refused content is told at once that it was cancelled, hence two calls.
  expect(onClose.mock.calls).toEqual([[{ closedWithCancel: true }], [{ closedWithCancel: true }]]);
  expect(await leavePopups()).toBe(false);
  isRunning = false;
  setPopupContent("settings");
  expect(openPopups.get("global")?.content).toBe("settings");
});

test("a form stays behind what is looked up, until something is chosen and the user lets the form go", async () => {
  setPopupContent("form");
  setCloseQuestion("Leave the form?");
  expect(unwrittenWork.questions()).toEqual(["Leave the form?"]);
  setPopupContent("search", {}, PopupHostId.LOOKUP);
  // The search closes first and has no question, so this answer is left for the form.
  answer(false);
  expect(await leavePopups()).toBe(false);
  expect(openPopups.entries().map(([, { content }]) => content)).toEqual(["form"]);
  answer(true);
  expect(await leavePopups()).toBe(true);
  expect(unwrittenWork.questions()).toEqual([]);
});
