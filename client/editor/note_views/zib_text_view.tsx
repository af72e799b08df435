import type { ReactElement } from "react";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { dependOnFields } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { RichTextViewer } from "../line/rich_text_viewer.tsx";
import { contextOf, isConcealedZib, type TextOptions, textToShow, valueToShow } from "./note_texts.ts";
import "./note_views.css";

interface ZibTextViewProps extends TextOptions {
  zib: ZibObject | undefined;
  /** Shown in place of the key. */
  alias?: RichText;
  dontBold?: boolean;
  dontShowValue?: boolean;
  /** What stands between this and the note is named before the key. Its parent unless given. */
  contextZibId?: string;
  /** Cut off where it does not fit. */
  singleLine?: boolean;
  renderSmallImages?: boolean;
  /** For a view in something that is clicked as a whole. */
  preventClickingZibReferences?: boolean;
  className?: string;
}

const { DISABLE_FORWARD_CARD, ENABLE_BACK_SR, FORGET, KEY, VALUE } = ZibFieldKeys;
const LONGEST_NAME_ABOVE = 40;
const LONGEST_TEXT = 150;

/** A note as one line: what it is called and, behind the delimiter, what is said of it. */
export function ZibTextView(props: ZibTextViewProps): ReactElement | null {
  const { zib, alias, dontBold, dontShowValue, contextZibId, className = "" } = props;
  const shown = useReactive(
    () => {
      if (!zib || isConcealedZib(zib)) return undefined;
      dependOnFields(zib, KEY, VALUE, DISABLE_FORWARD_CARD, ENABLE_BACK_SR, FORGET);
      return {
        context: contextZibId ? contextOf(zib, contextZibId).map(shortNameOf) : [],
        key: textToShow(alias ?? zib.key ?? [], props),
        value: dontShowValue ? [] : valueToShow(zib, props),
      };
    },
    undefined,
    "ZibTextView",
  );
  if (!zib) return null;
  if (!shown) return <PrivateZibPlaceholder className={className} />;
  const { context, key, value } = shown;
  return (
    <div
      className={`note-view ${props.singleLine ? "is-single-line" : ""} ${props.renderSmallImages ? "has-small-images" : ""} ${props.preventClickingZibReferences ? "pointer-events-none" : ""} ${className}`}
    >
      {context.length > 0 && <span className="zq-clr-content-tertiary">{`${context.join(" › ")} › `}</span>}
      {RichTextStore.empty(key) ? (
        <span className="zq-clr-content-tertiary">{translate("Untitled")}</span>
      ) : (
        <RichTextViewer richText={key} className={dontBold ? "" : "font-semibold"} />
      )}
      {value.length > 0 && <RichTextViewer richText={value} />}
    </div>
  );
}

interface FullZibViewerProps extends Omit<ZibTextViewProps, "zib" | "contextZibId" | "maxLength"> {
  zib?: ZibObject;
  /** Looked up when there is no `zib`. */
  zibId?: string;
  knowledgeBaseId?: string;
  /** Needs no mention: the note is shown in it. */
  parentContextId?: string;
  noMaxWidth?: boolean;
}

/** The same below the way to the note, by which one recognises it. */
export function FullZibViewerWithStub({
  zib: given,
  zibId,
  knowledgeBaseId = currentKnowledgeBaseId(),
  parentContextId,
  noMaxWidth,
  ...view
}: FullZibViewerProps): ReactElement | null {
  const { zib, stub, contextZibId } = useReactive(
    () => {
      const found = given ?? getZibCollection(knowledgeBaseId).findOneAsyncReactive(zibId);
      const context = found ? contextOf(found, parentContextId) : [];
      const parent = context.at(-1);
      return {
        zib: found,
        stub: parent && !isConcealedZib(parent) ? context.map(shortNameOf).join(" › ") : "",
        // A property says little without what it is one of.
        contextZibId: found?.type === ZibType.DESCRIPTOR ? (found.parentZib()?.parent ?? undefined) : undefined,
      };
    },
    [given, zibId, knowledgeBaseId, parentContextId],
    "FullZibViewerWithStub",
  );
  if (!zib) return null;
  return (
    <>
      {stub && <div className="truncate font-normal text-xs zq-clr-content-tertiary">{stub}</div>}
      <ZibTextView zib={zib} contextZibId={contextZibId} maxLength={noMaxWidth ? undefined : LONGEST_TEXT} {...view} />
    </>
  );
}

export function PrivateZibPlaceholder({ className = "" }: { className?: string }): ReactElement {
  return <div className={`zq-clr-content-tertiary ${className}`}>{translate("Private note")}</div>;
}

function shortNameOf(zib: ZibObject): string {
  const signs = [...titleOrUntitled(zib)];
  return signs.length > LONGEST_NAME_ABOVE ? `${signs.slice(0, LONGEST_NAME_ABOVE).join("")}…` : signs.join("");
}
