/*
 * Turns speech into text at the caret of an outline and shows a small bar while it listens.
 * `toggleVoiceTyping` flips a shared signal and renders the component, which starts or stops
 * listening as that signal changes. Final words go into the focused editor, or wait in state until
 * there is one, while interim words are only shown. Stopping, silence from the recognizer, an
 * error or a private note all end at the same signal, and one effect then cleans up.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { isVoiceTypingActive, setUserSpeaking, setVoiceTypingActive } from "#client/ui/focus/voice_typing.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { tellOfSpeechError, useSpeechToText } from "#client/ui/hooks/use_speech_to_text.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import { placeOfKey } from "../tables/cell_places.ts";

/** Who falls silent for so long goes on in a new line. */
const NEW_LINE_AFTER_MS = 5000;

/**
 * Kept between calls, so the component stays mounted and a second call changes its state instead
 * of starting another listener. Its div is never attached, as the portal draws into the body.
 */
let root: Root | undefined;

/** Writes at the caret what somebody says. Another call ends it. */
export function toggleVoiceTyping(outline: HierarchyEditorTreeController): void {
  root ??= createRoot(document.createElement("div"));
  setVoiceTypingActive(!Tracker.nonreactive(isVoiceTypingActive));
  root.render(createPortal(<VoiceTyping outline={outline} />, document.body));
}

/** Those with the caret, in whichever outline. Of a cell, its row too. Reactive. */
function notesAtCaret(): ZibObject[] {
  // The focus is a path of elements. A cell counts by the row its key names, a line by its own
  // key, and other kinds of element are dropped below together with ids that have no note.
  const ids = (FocusManager.getFocusedElementId() ?? []).map(({ type, key }) => {
    if (type === FocusContext.Table) return placeOfKey(key)?.rowId;
    return type === FocusContext.HierarchyEditorTreeZib ? key : undefined;
  });
  const notes = getZibCollection(currentKnowledgeBaseId());
  return ids.flatMap((id) => (id && notes.findOne(id)) || []);
}

function VoiceTyping({ outline }: { outline: HierarchyEditorTreeController }): ReactElement | null {
  // Reactive in both values, so moving the caret into a private note while listening is noticed
  // too.
  const { isActive, isPrivate } = useReactive(
    () => ({
      isActive: isVoiceTypingActive(),
      isPrivate: notesAtCaret().some((zib) => zib.getHasAncestorWithPrivatePowerup()),
    }),
    [],
    "VoiceTyping",
  );
  const [unsure, setUnsure] = useState("");
  // The caret may be elsewhere while somebody speaks.
  const [waiting, setWaiting] = useState("");
  // Started anew by each result and cleared when listening ends. Otherwise a late timer would
  // still press Enter after the user has stopped.
  const silence = useRef<ReturnType<typeof setTimeout>>(undefined);
  const end = () => setVoiceTypingActive(false);

  // Listening is already off in the render that finds the note private, since the hook below gets
  // false. This effect tells the user why and ends voice typing for good, so that it does not
  // resume when the caret leaves the note.
  useEffect(() => {
    if (!isActive || !isPrivate) return;
    tellOfSpeechError("private");
    setVoiceTypingActive(false);
  }, [isActive, isPrivate]);
  const [note, ...others] = Tracker.nonreactive(notesAtCaret);
  useSpeechToText(isActive && !isPrivate, note ? [note, ...others] : "no note", {
    onResults(interim, final) {
      clearTimeout(silence.current);
      const { editor } = outline.focus;
      // Waiting words end in a space, so "buy milk " and " and eggs" make "buy milk and eggs".
      // Words that waited are also written by a result with interim words alone, once an editor is
      // there.
      const heard = `${waiting}${final.trim()}`.trim();
      if (heard) {
        editor?.commands.insertText(`${heard} `);
        setWaiting(editor ? "" : `${heard} `);
      }
      setUnsure(interim);
      silence.current = setTimeout(() => {
        const { node } = outline.focus;
        // An empty line is left as it is, so a long silence does not pile up empty lines.
        if (node && !outline.texts.isEmpty(node.zibId)) outline.onPressedEnter();
      }, NEW_LINE_AFTER_MS);
    },
    onSpeechStart: () => setUserSpeaking(true),
    onSpeechEnd: () => setUserSpeaking(false),
    onNoSpeech: end,
    onError: end,
  });
  // Runs again whenever `waiting` changes, but does nothing while listening. After the end it
  // writes the waiting words and empties them. The run which that causes finds nothing left to
  // write, so they go in once.
  useEffect(() => {
    if (isActive) return;
    clearTimeout(silence.current);
    setUnsure("");
    setUserSpeaking(false);
    // The next words may belong elsewhere.
    if (waiting) outline.focus.editor?.commands.insertText(waiting);
    setWaiting("");
  }, [isActive, outline, waiting]);

  if (!isActive) return null;
  return (
    <div
      role="status"
      className="voice-typing-cursor-container fixed bottom-6 left-1/2 z-40 flex max-w-[min(560px,90vw)] -translate-x-1/2 items-center gap-3 rounded-full py-1.5 pr-1.5 pl-5 text-ui shadow-50 zq-clr-background-elevated zq-clr-content-secondary"
    >
      <span className="relative inline-block size-2 shrink-0">
        <span className="pulsating-circle" />
      </span>
      <span className="min-w-0 truncate">{`${waiting}${unsure}` || translate("I am listening…")}</span>
      {/* The caret stays where it is. */}
      <Button size="small" onMouseDown={(event) => event.preventDefault()} onClick={end}>
        {translate("Stop")}
      </Button>
    </div>
  );
}
