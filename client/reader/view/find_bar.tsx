/*
 * Opens and draws the bar that looks for words in a source, while a shared SourceFind does the
 * finding. Opening brings a PDF back to its pages, asks the viewer's find to open and flushes the
 * rendering; the find's request count then mounts the bar. The bar passes typing and steps on to
 * the find and reads the matches back from its reactive state.
 */
import { type KeyboardEvent, type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { MatchSteps } from "#client/ui/controls/match_steps.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { findViewer, waitForPdfViewer } from "../sources/open_viewers.ts";
import type { SourceFind } from "../text/source_find.ts";
import { showAsText } from "../text_mode.ts";

/** Over a source that is on screen. False when nothing can be looked for there. */
export async function openFindBar(source: ZibObject): Promise<boolean> {
  const isPdf = source.hasPowerup(BuiltInPowerupCode.UploadedFile);
  // Goes first, so that the viewer waited for next is that of the pages and not of the flowing
  // text.
  if (isPdf) await showAsText(source, false);
  const viewer = isPdf ? await waitForPdfViewer(source._id) : findViewer(source._id);
  viewer?.find?.open();
  // The next key is meant for its field.
  flushSync(() => Tracker.flush());
  // False as well when the viewer is there but has no find.
  return viewer?.find !== undefined;
}

interface FindBarProps {
  find: SourceFind;
  /** Of the source, which has the keys again when the bar closes. */
  focusId: FocusId;
  source: HTMLElement;
}

/**
 * The request count does two things: above zero it mounts the bar, and each change of it asks for
 * the caret. At zero the bar is unmounted and its query is lost.
 */
export function FindBar(props: FindBarProps): ReactElement | null {
  const requests = props.find.requests.useHook();
  return requests > 0 ? <OpenFindBar {...props} requests={requests} /> : null;
}

function OpenFindBar({ find, focusId, source, requests }: FindBarProps & { requests: number }): ReactElement {
  const [query, setQuery] = useState("");
  const field = useRef<HTMLInputElement>(null);
  // With the third of 12 matches current, the count reads 3 of 12. Without a current one it says 0
  // matches, but not before reading is over; until then there is just the ellipsis.
  const { matches, current, isReading } = find.state.useHook();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request asks for the caret
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, [requests]);
  const close = () => {
    find.close();
    // Without preventScroll, giving the focus back could move what is in view.
    source.focus({ preventScroll: true });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that confirms a word in an input method must not step to the next match.
    if (event.nativeEvent.isComposing) return;
    // Escape closes from the buttons too. The other keys count in the field alone, so that Enter
    // on a button still presses it.
    if (event.key === "Escape") close();
    else if (event.target !== field.current) return;
    else if (event.key === "Enter" || event.key === "F3") find.step(event.shiftKey ? -1 : 1);
    else if (event.key === "ArrowDown") find.step(1);
    else if (event.key === "ArrowUp") find.step(-1);
    else return;
    // Reached by handled keys alone: ordinary typing has returned above and keeps its default.
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: there is no form to send
    <div
      role="search"
      aria-label={translate("Find in this document")}
      onKeyDown={onKeyDown}
      className="pdf-floating absolute top-3 right-5 z-10 flex w-[340px] max-w-[calc(100%-40px)] animate-appear items-center gap-1 rounded-md border p-2 shadow-10 zq-clr-background-elevated"
    >
      <TextField
        ref={field}
        className="min-w-0 flex-1"
        aria-label={translate("Find")}
        placeholder={translate("Find")}
        // Else the line that was written last would take the caret back.
        onFocus={() => FocusManager.setFocusedElementId([...focusId, { type: FocusContext.CtrlF }])}
        value={query}
        onChange={(next) => {
          setQuery(next);
          find.find(next);
        }}
        endContent={
          query.trim() && (
            <span className="shrink-0 text-sm tabular-nums zq-clr-content-tertiary">
              {current
                ? translate("{{current, number}} of {{total, number}}", {
                    current: matches.indexOf(current) + 1,
                    total: matches.length,
                  })
                : !isReading && translate("{{numMatches, number}} matches", { numMatches: 0 })}
              {isReading && "…"}
            </span>
          )
        }
      />
      <MatchSteps disabled={matches.length === 0} onStep={(by) => find.step(by)} />
      <IconButton size="small" icon={CloseIcon} label={translate("Done")} shortcut="Escape" onClick={close} />
    </div>
  );
}
