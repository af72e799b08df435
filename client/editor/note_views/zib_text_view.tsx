import type { ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { richTextOfLine } from "../line/line_text.ts";
import { RichTextViewer } from "../line/rich_text_viewer.tsx";

interface ZibTextViewProps {
  zib: ZibObject | undefined;
  /** Shown in place of the key. */
  alias?: RichText;
  dontShowValue?: boolean;
  className?: string;
}

/** A note as one line: what it is called and, behind the delimiter, what is said of it. */
export function ZibTextView({ zib, alias, dontShowValue, className }: ZibTextViewProps): ReactElement | null {
  const text = useReactive(
    () => zib && textToShow(zib, alias, dontShowValue),
    [zib, alias, dontShowValue],
    "ZibTextView",
  );
  if (!text) return null;
  if (text === "private") return <PrivateZibPlaceholder />;
  return <RichTextViewer richText={text} className={className} />;
}

interface FullZibViewerProps extends Omit<ZibTextViewProps, "zib"> {
  zib?: ZibObject;
  /** Looked up when there is no `zib`. */
  zibId?: string;
  knowledgeBaseId?: string;
  /** Needs no mention: the note is shown in it. */
  parentContextId?: string;
}

/** The same below the text of what the note stands in, by which one recognises it. */
export function FullZibViewerWithStub({
  zib: given,
  zibId,
  knowledgeBaseId = CURRENT_KNOWLEDGE_BASE,
  parentContextId,
  ...view
}: FullZibViewerProps): ReactElement | null {
  const { zib, parent } = useReactive(
    () => {
      const found = given ?? getZibCollection(knowledgeBaseId).findOneAsyncReactive(zibId);
      return { zib: found, parent: found?.parentZib() };
    },
    [given, zibId, knowledgeBaseId],
    "FullZibViewerWithStub",
  );
  if (!zib) return null;
  const hasStub = parent && parent._id !== parentContextId && !isPrivate(parent);
  return (
    <>
      {hasStub && (
        <ZibTextView zib={parent} dontShowValue className="mb-0.5 truncate text-xs zq-clr-content-tertiary" />
      )}
      <ZibTextView zib={zib} {...view} />
    </>
  );
}

function PrivateZibPlaceholder(): ReactElement {
  return <span className="text-ui zq-clr-content-tertiary">{translate("Private note")}</span>;
}

function textToShow(zib: ZibObject, alias: RichText | undefined, dontShowValue = false): RichText | "private" {
  if (isPrivate(zib)) return "private";
  const value = !dontShowValue && zib.value?.length ? zib.value : undefined;
  return richTextOfLine({ key: alias ?? zib.key ?? [], value });
}

function isPrivate(zib: ZibObject): boolean {
  return !FastSession.shouldDisplayPrivateZib.get() && zib.getHasAncestorWithPrivatePowerup();
}
