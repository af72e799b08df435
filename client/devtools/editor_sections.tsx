/*
 * Shows what the editor is doing right now: the focus path, the text and selection, the fields of
 * the focused record, and which outline lines have elements. Focus and record are read inside
 * `useReactive`, which redraws on change. The DOM selection and the mounted lines have no such
 * signal, so those views call `useRedrawing` and are drawn again on a timer. `useFocusedZib` joins
 * the two worlds by turning the focus path into the record that two of the views show.
 */
import { type ReactElement, useEffect, useReducer } from "react";
import { getActiveOrFirstHierarchyEditorTree } from "#client/editor/outline/outlines_on_screen.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/**
 * Turned around from name → key into key → name, for looking up stored keys.
 */
const namesOfFields = new Map(Object.entries(ZibFieldKeys).map(([name, key]) => [key as string, name]));

/** Stored keys are short: their names stand beside them, and what follows a comma stays behind. */
const readableFieldKeys = (record: object): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(record).map(([key, value]) => {
      // The lookahead splits before each comma and keeps it, so joining restores the tail. `k,a,b`
      // gives `k`, `,a` and `,b`; if `k` is called `text`, the result is `text (k),a,b`. A key
      // with an unknown code is returned untouched.
      const [code = "", ...rest] = key.split(/(?=,)/);
      const name = namesOfFields.get(code);
      return [name ? `${name} (${code})${rest.join("")}` : key, value];
    }),
  );

const REDRAWN_EVERY_MS = 200;

/** For what tells nobody of its changes. */
export function useRedrawing(): void {
  // The count itself is unused. It only has to differ each time, because React skips a render when
  // the state is unchanged.
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const timer = setInterval(redraw, REDRAWN_EVERY_MS);
    return () => clearInterval(timer);
  }, []);
}

function useFocusedZib() {
  return useReactive(
    () => {
      // `findLast` takes the last step of this type in the path, so with nested ones the innermost
      // counts. Without focus or such a step the result is undefined.
      const step = FocusManager.getFocusedElementId()?.findLast(
        ({ type }) => type === FocusContext.HierarchyEditorTreeZib,
      );
      if (!step || !("key" in step)) return undefined;
      return getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(String(step.key))?.reactOnUpdates();
    },
    [],
    "useFocusedZib",
  );
}

export function FocusView(): ReactElement {
  const { id, props } = useReactive(
    () => ({ id: FocusManager.getFocusedElementId(), props: FocusManager.getFocusProps() }),
    [],
    "devToolFocus",
  );
  return (
    <>
      <b>Focused Element Id</b>
      <JsonViewer src={id} displayArrayKey={false} />
      <b>Focus Props</b>
      <JsonViewer src={props} />
    </>
  );
}

export function EditorStateView(): ReactElement {
  // `getSelection` is read during render and moving the caret changes no React state, so without
  // the timer the offsets would go stale.
  useRedrawing();
  const zib = useFocusedZib();
  const selection = getSelection();
  return (
    <>
      Text:
      <ol className="list-decimal ps-5 font-mono text-xs">
        {[...(zib?.key ?? []), ...(zib?.value ?? [])].map((item, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the items of one text
          <li key={index}>{JSON.stringify(item)}</li>
        ))}
      </ol>
      Selection:
      <pre className="whitespace-pre-wrap text-xs">
        {JSON.stringify({ anchor: selection?.anchorOffset, focus: selection?.focusOffset })}
      </pre>
    </>
  );
}

export function FocusedZibView(): ReactElement {
  const zib = useFocusedZib();
  if (!zib) return <p>No focused Bullet</p>;
  return (
    <>
      <p>Alternatively, call currentFocusedZib() in the console.</p>
      <JsonViewer src={readableFieldKeys({ ...zib })} onSelect={(entry) => console.log(entry)} />
    </>
  );
}

/** Which lines exist as elements: green are those in view. */
export function OutlineMountMap(): ReactElement {
  useRedrawing();
  const outline = getActiveOrFirstHierarchyEditorTree();
  if (!outline) return <p>No hierarchy editor found.</p>;
  const { tree, display } = outline.controller;
  // Without a display the set is empty: no line is marked as in view, and all bars are red because
  // no text element is found.
  const inView = new Set(display?.linesInView());
  // A row is 20 px high and drawn at 0.3, which makes 6 px. A transform doesn't shrink the space
  // an element takes up, so the height is set by hand: 100 nodes give 600 px. The first node is
  // skipped, and the numbers start at 0 with the second.
  return (
    <div className="origin-top-left scale-[0.3]" style={{ height: tree.nodesAsList.length * 6 }}>
      {tree.nodesAsList.slice(1).map((node, index) => (
        <div
          key={node._id}
          className={`flex h-5 w-[600px] items-center ${inView.has(node) ? "border-s-4 border-(--success)" : ""}`}
          style={{ paddingInlineStart: 20 * Math.abs(node.depth) }}
        >
          <span
            className={`h-4 flex-1 ${display?.textElementOf(node) ? "bg-(--success)" : "bg-(--danger)"} px-1 text-xs text-white`}
          >
            {index}
          </span>
        </div>
      ))}
    </div>
  );
}
