/*
 * Mounts a line editor into a div that React renders empty, and hands it the newest inputs after
 * each render, while the tag props go to the TagBar above it. Layout effects run in the order in
 * which they stand, so the editor is mounted before the first update and before editorRef is
 * filled.
 */
import { type Ref, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { type LineEditor, mountLineEditor } from "./line_editor.ts";
import type { LineEditorInputs } from "./line_inputs.ts";
import { TagBar, type TaggedField } from "./tag_bar.tsx";
import { duringReactCommit } from "./view/react_drawing.tsx";

interface RichTextEditor3Props extends LineEditorInputs, TaggedField {
  editorRef?: Ref<LineEditor>;
  className?: string;
}

/** The line editor inside a React view: popups, cells, search boxes. React never touches what stands in the element. */
export function RichTextEditor3({
  editorRef,
  className,
  tags,
  setTags,
  onTagsModified,
  filterDocumentByTag,
  ...inputs
}: RichTextEditor3Props) {
  const element = useRef<HTMLDivElement>(null);
  const editor = useRef<LineEditor>(null);
  const latestInputs = useRef(inputs);
  // Set during render, so the effects below read the inputs of this render.
  latestInputs.current = inputs;

  useLayoutEffect(() => {
    duringReactCommit(() => {
      editor.current = mountLineEditor(element.current!, latestInputs.current);
    });
    return () => editor.current?.dispose();
  }, []);
  // Without a dependency list, as the rest object of inputs is new in each render anyway.
  useLayoutEffect(() => duringReactCommit(() => editor.current?.update(latestInputs.current)));
  useImperativeHandle(editorRef, () => editor.current!, []);

  return (
    <div className={className}>
      <TagBar {...{ tags, setTags, onTagsModified, filterDocumentByTag }} />
      <div ref={element} />
    </div>
  );
}
