/*
 * Shows the sources of a document as small buttons that open them, with one more to add a source
 * unless the row is read-only. SourcePills follows the document reactively and draws a SourcePill
 * for each source, which in turn follows the title of its source. A click goes through openSource,
 * which prepares web links for the reader before anything opens. The first PDF may be wrapped in a
 * hint, which goes away by what is recorded as usage.
 */
import type { MouseEvent, ReactElement } from "react";
import { ofSourceKind } from "#client/model/documents/sources.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { SourceKind } from "#client/records/source_kinds.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage, useIsTaskCompleted } from "#client/settings/usage/record_usage.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CloseIcon,
  FileIcon,
  PlusIcon,
  RecordLectureIcon,
  TextDocumentIcon,
  VideoIcon,
  WebsiteIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { surroundingWindow } from "#client/ui/needs.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import { openInReaderFromNowOn } from "../web/web_source.ts";
import { openPDFOrWebOrAudioReader } from "./open_source.ts";

const { Link, UploadedFile, Video } = BuiltInPowerupCode;

/**
 * A Record over all kinds, so a new kind of source does not compile until it has an icon here.
 */
const icons: Readonly<Record<SourceKind, Icon>> = {
  pdf: FileIcon,
  video: VideoIcon,
  link: WebsiteIcon,
  recording: RecordLectureIcon,
  sharedArticle: TextDocumentIcon,
  sharedOutline: TextDocumentIcon,
};

/**
 * A source of none of these kinds gets the icon of a text document. The chips at document lines
 * use this too.
 */
export const iconOfSource = (source: ZibObject): Icon => ofSourceKind(source, icons) ?? TextDocumentIcon;

/** What a document was written from, each a way to open it beside the notes. */
export function SourcePills({ document, readOnly }: { document: ZibObject; readOnly?: boolean }): ReactElement {
  // When reactOnUpdates gives nothing, the row has no sources instead of failing.
  const sources = useReactive(() => document.reactOnUpdates()?.getSources() ?? [], [document], "SourcePills");
  const firstPdf = sources.find((source) => source.hasPowerup(UploadedFile));
  return (
    <>
      {sources.map((source) => {
        const pill = <SourcePill key={source._id} {...{ document, readOnly, source }} />;
        // Just the first PDF can carry the hint, so a document with three PDFs shows it at most
        // once. The key is repeated on the wrapper, since React reads it from the outermost
        // element of a list item.
        return source === firstPdf ? <ReaderHint key={source._id}>{pill}</ReaderHint> : pill;
      })}
      {!readOnly && (
        <IconButton
          icon={PlusIcon}
          size="small"
          label={translate("Add a source")}
          onClick={async () => (await import("./add_source.tsx")).openAddSourcePopup(document)}
        />
      )}
    </>
  );
}

interface SourcePillProps {
  document: ZibObject;
  source: ZibObject;
  /**
   * Takes away the menu that removes the source; opening it still works.
   */
  readOnly?: boolean;
}

function SourcePill({ document, readOnly, source }: SourcePillProps): ReactElement {
  const title = useReactive(() => titleOrUntitled(source.reactOnUpdates()), [source], "SourcePill");
  // Capitalised because JSX takes a lower-case name for an HTML tag.
  const PillIcon = iconOfSource(source);
  // The list handed to the callback may hold ids as well as notes, so both are brought down to ids
  // before they are compared.
  const remove = () => document.setSources((all) => all.filter((each) => idOf(each) !== source._id));
  return (
    <button
      type="button"
      className="flex h-[22px] min-w-0 max-w-64 items-center gap-1.5 rounded-full border ps-1.5 pe-2 text-sm zq-clr-content-secondary transition-colors hover:zq-clr-content-primary"
      onClick={(event) => void openSource(event, document, source)}
      onContextMenu={(event) =>
        readOnly ||
        showContextMenu(event, [{ label: translate("Remove source"), artwork: CloseIcon, action: () => void remove() }])
      }
      data-test="Source Pill"
    >
      <PillIcon size={13} />
      <span className="truncate">{title}</span>
    </button>
  );
}

const idOf = (source: ZibObject | string) => (typeof source === "string" ? source : source._id);

async function openSource(event: MouseEvent, document: ZibObject, source: ZibObject): Promise<void> {
  // Awaited, so that this is finished before the source is opened below.
  if (source.hasPowerup(Link)) await openInReaderFromNowOn(source);
  const focusId = surroundingWindow().getLastFocusedPaneComponentFocusId();
  // Shift asks for the other pane, except with videos, where it changes nothing.
  const forceOtherPane = event.shiftKey && !source.hasPowerup(Video);
  await openPDFOrWebOrAudioReader(source, focusId, { forceOtherPane, fromDocumentSourcePill: document });
}

/** Until the first PDF was opened, or the hint was closed. */
function ReaderHint({ children }: { children: ReactElement }): ReactElement {
  // Both hooks run before the early return, as React needs the same hooks in the same order on
  // each render.
  const isClosed = useIsTaskCompleted("closeReaderHint");
  const hasOpenedPdf = useIsTaskCompleted("openPDF");
  if (hasOpenedPdf || isClosed) return children;
  return (
    <Tooltip
      visible
      interactive
      placement="bottom-start"
      // Below popups: they keep the pointer from it, so it could not be closed there.
      className="z-20!"
      label={
        <div className="w-[200px]">
          <div className="flex items-center justify-between font-semibold">
            {translate("Open in Reader")}
            <IconButton
              icon={CloseIcon}
              size="small"
              label={translate("Close")}
              onClick={(event) => {
                event.stopPropagation();
                // The hint has no state of its own: this record is what turns isClosed true.
                void recordUsage("closeReaderHint");
              }}
            />
          </div>
          {translate("Click to read and highlight your PDF in the reader.")}
        </div>
      }
    >
      {children}
    </Tooltip>
  );
}
