/*
 * Holds the table of views that a widget can embed: for each a schema of its props, and where
 * needed the right it asks for and what stands in for a missing note. Whoever draws one parses the
 * props with the signature, learns from needs which note is meant, settles the access, and then
 * draws View or Missing. Views of a note follow it reactively, while the outline is mounted into
 * an element by hand. The schemas are used as the table is built and must stand above it; function
 * declarations may follow.
 */
import { type ComponentType, type ReactElement, useLayoutEffect, useRef } from "react";
import { z } from "zod";
import { isRichText } from "#client/editor/line/input/foreign_text.ts";
import { RichTextEditor3 } from "#client/editor/line/rich_text_editor3.tsx";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { ZibSideEditor } from "#client/editor/note_views/zib_side_editor.tsx";
import { FullZibViewerWithStub } from "#client/editor/note_views/zib_text_view.tsx";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { embeddedViews } from "../needs.ts";

/** What a plugin may do with the note of a view. */
export type EmbedAccess = "read" | "write";

interface EmbedViewProps<Props> {
  /** Of the place in the widget. */
  id: string;
  /**
   * Settled before the view is drawn. Turning "read" into a view that cannot be edited is left to
   * the view.
   */
  access: EmbedAccess;
  /**
   * What the signature made of the plugin's props, with defaults filled in.
   */
  props: Props;
}

interface EmbedKind {
  signature: z.ZodType;
  /** What the plugin must have a right to: a note, or all of them. Texts of its own need none. */
  needs?(props: any): { zibId: string } | "all";
  View: ComponentType<EmbedViewProps<any>>;
  /** In its place, when there is no such note, or none that the plugin may see. */
  Missing?: ComponentType;
}

/**
 * Ties the types together: View and needs are checked against what this signature yields, before
 * the table keeps them as any.
 */
function kind<Signature extends z.ZodType>(
  signature: Signature,
  View: ComponentType<EmbedViewProps<z.infer<Signature>>>,
  { needs, Missing }: { needs?(props: z.infer<Signature>): { zibId: string } | "all"; Missing?: ComponentType } = {},
): EmbedKind {
  return { signature, View, needs, Missing };
}

/**
 * A text with an element of another kind is refused as a whole, not stripped of it.
 */
const ownKinds: ReadonlySet<string> = new Set([RichTextElementKind.TEXT, RichTextElementKind.LATEX]);

/** What stands in a text beside words could be somebody's note: the plugin would learn how long its name is. */
const text = z
  .union([z.string().transform((plain): RichText => (plain ? [plain] : [])), z.custom<RichText>(isRichText)])
  .refine((given) => given.every((item) => typeof item === "string" || ownKinds.has(item.i)), "may hold words only")
  .default([]);
/**
 * Checks the form alone; whether there is such a note is found out with the access. It serves for
 * documentId too.
 */
const zibId = z.string().min(1).max(200);
/**
 * Has no Missing of its own: a kind that adds none leaves its place empty when the note is out of
 * reach.
 */
const ofNote = { needs: ({ zibId }: { zibId: string }) => ({ zibId }) };
const orMissing = { ...ofNote, Missing: MissingBullet };
const line = z.object({ placeholder: z.string().optional(), singleLine: z.boolean().optional() });

/** The views of the application that a widget can have in a place of its own, by the names that plugins use. */
export const embedKinds: Record<string, EmbedKind> = {
  RichTextEditor: kind(line.extend({ text }), OwnText),
  RichTextViewer: kind(line.extend({ text }), ({ props }) => <RichTextViewer richText={props.text} />),
  ZibRichTextEditor: kind(line.extend({ zibId, readOnly: z.boolean().optional() }), ZibText, {
    ...ofNote,
    Missing: () => <RichTextViewer richText={[]} />,
  }),
  ZibViewer: kind(z.object({ zibId }), ({ props }) => <FullZibViewerWithStub zibId={props.zibId} />, ofNote),
  ZibHierarchyEditorTree: kind(z.object({ zibId }), Outline, orMissing),
  ViewAsCard: kind(
    z.object({ zibId }),
    ({ props }) => {
      // Asked for while drawing, as it can be undefined. Then, and while the note is loading, the
      // spinner stands here.
      const { Card } = embeddedViews();
      const zib = useZib(props.zibId);
      return zib && Card ? <Card zib={zib} /> : <Spinner />;
    },
    orMissing,
  ),
  PDFWebReader: kind(
    z.object({ zibId }),
    ({ props }) => {
      const zib = useZib(props.zibId);
      // Runs even while there is no note; nothing is drawn until both the note and a view for it
      // are found.
      const source = sourceViews.viewOf(zib, undefined);
      return zib && source ? <source.View paneId={READER_PANE} zibId={zib._id} /> : null;
    },
    ofNote,
  ),
  DocumentViewer: kind(
    z.object({ documentId: zibId }),
    ({ id, access, props }) => {
      // The note goes by documentId here, so needs below hands it on as zibId. The pane is named
      // after the view's id, which keeps two embedded documents apart.
      const { Document } = embeddedViews();
      return Document ? (
        <Document paneId={`plugin.${id}`} zibId={props.documentId} readOnly={access === "read"} hideReferences />
      ) : null;
    },
    { needs: ({ documentId }) => ({ zibId: documentId }), Missing: MissingBullet },
  ),
  Queue: kind(
    z.object({}),
    () => {
      const { Queue } = embeddedViews();
      return Queue ? <Queue /> : null;
    },
    { needs: () => "all" },
  ),
  LoadingSpinner: kind(z.object({}), () => <Spinner />),
};

/**
 * May stand below the table because it is read at drawing, when the whole module has run.
 */
const READER_PANE = "fake_embed_definitions_reader_viewer";

function MissingBullet(): ReactElement {
  return <p>{translate("Missing Bullet")}</p>;
}

/**
 * Undefined until the note is found, so callers must be able to draw without it.
 */
const useZib = (id: string): ZibObject | undefined =>
  useReactive(() => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(id), [id], "embeddedZib");

interface LineProps {
  placeholder?: string;
  singleLine?: boolean;
}

/** A line of the plugin's own. What is typed into it is told nobody but by the keys. */
function OwnText({ props: { text, placeholder, singleLine } }: EmbedViewProps<LineProps & { text: RichText }>) {
  // For a single line, Enter gets a handler that does nothing; otherwise none is passed.
  return <RichTextEditor3 text={text} placeholder={placeholder} onPressedEnter={singleLine ? () => {} : undefined} />;
}

function ZibText({ access, props }: EmbedViewProps<LineProps & { zibId: string; readOnly?: boolean }>): ReactElement {
  const { zibId, readOnly, placeholder = translate("Untitled"), singleLine } = props;
  const zib = useZib(zibId);
  // Follows the text of the note as it changes, and is empty while there is no note.
  const stored = useReactive(() => zib?.reactOnUpdates()?.key ?? [], [zib], "embeddedText");
  // All three must hold. With readOnly a plugin can ask for less than its right allows, never for
  // more: if access is "read", a readOnly of false still leads to the viewer below.
  if (zib && !readOnly && access === "write")
    return (
      <ZibSideEditor
        key={zib._id}
        zib={zib}
        side="key"
        placeholder={placeholder}
        singleLine={singleLine}
        className={stored.length === 0 ? "min-w-[60px]" : ""}
      />
    );
  // The placeholder also shows while the note is loading, since stored is empty then.
  return stored.length > 0 ? (
    <RichTextViewer richText={stored} className={singleLine ? "truncate" : ""} />
  ) : (
    <p className="zq-clr-content-tertiary">{placeholder}</p>
  );
}

function Outline({ id, access, props: { zibId } }: EmbedViewProps<{ zibId: string }>): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  // The outline takes id, access and note at mounting, so a change of one takes it down and mounts
  // another. Without access among the dependencies, going from "read" to "write" would leave it
  // read-only.
  useLayoutEffect(() => {
    const opened = mountOutline(outline.current!, {
      notes: getZibNotes(currentKnowledgeBaseId()),
      rootId: zibId,
      scroller: scroller.current!,
      focusId: [{ type: FocusContext.HierarchyEditorTree, key: `plugin.${id}` }],
      readOnly: access === "read",
    });
    return () => opened.dispose();
  }, [id, access, zibId]);
  return (
    <div ref={scroller} className="h-full overflow-y-auto">
      <div ref={outline} className="outline" />
    </div>
  );
}
