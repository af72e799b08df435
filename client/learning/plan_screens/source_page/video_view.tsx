/*
 * Shows the pane for a video record, or a notice when no YouTube id can be got from its address.
 * The record is looked up reactively by id and paired with its address, and that address decides
 * between the learning page and the notice. Showing the notice also sends a diagnostic report,
 * which a set shared by the whole module holds to one per record.
 */
import type { ReactElement } from "react";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { youtubeVideoIdOf } from "#client/records/video_addresses.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { VideoIcon } from "#client/ui/icons/icons.ts";
import { lentViews } from "#client/ui/needs.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { addressOfVideo } from "../../plan/source_text/video_transcript.ts";
import { VideoLearningPage } from "../../reading/video/learning_page.tsx";

const { Video } = BuiltInPowerupCode;

/** A pane with a video on the web. */
export function VideoView({ zibId }: SourceViewProps): ReactElement {
  // The address is worked out inside the reactive function, so record and address come from the
  // same reading. While the lookup gives nothing, the result is falsy and the pane stays on its
  // spinner.
  const shown = useReactive(
    () => {
      const video = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId);
      return video && { video, address: addressOfVideo(video) };
    },
    [zibId],
    "VideoView",
  );
  if (!shown) return <CenteredSpinner />;
  const videoId = youtubeVideoIdOf(shown.address);
  if (!videoId) return <MissingYouTubeLinkView videoZib={shown.video} />;
  // The key makes React mount a new page when the id changes, so state kept for one video does not
  // carry over to the next.
  return <VideoLearningPage key={videoId} source={shown.video} videoId={videoId} />;
}

/**
 * Ids of records already reported. It lives as long as the loaded module, so after a reload a
 * record can be reported again.
 */
const reported = new Set<string>();

function MissingYouTubeLinkView({ videoZib }: { videoZib: ZibObject }): ReactElement {
  // This runs during render, and so again with each re-render; the set of reported ids is what
  // makes the repeats harmless.
  reportMissingYouTubeLink(videoZib);
  const { ReportIssueButton } = lentViews();
  const { _id: zibId } = videoZib;
  return (
    <EmptyState
      icon={VideoIcon}
      title={translate("This video can't be loaded")}
      className="pt-24"
      action={
        ReportIssueButton && (
          <ReportIssueButton
            kind="primary"
            label={translate("Report Issue")}
            errorMessage={translate("Video document {{zibId}} is missing its YouTube link.", { zibId })}
          />
        )
      }
    >
      {translate(
        "This video is missing its YouTube link, so Kessaro can't load it. This shouldn't happen, so please let us know and we'll look into it.",
      )}
    </EmptyState>
  );
}

/** Once for each. It tells how the record stands, and nothing that somebody has written. */
function reportMissingYouTubeLink(videoZib: ZibObject): void {
  const { _id } = videoZib;
  if (reported.has(_id)) return;
  reported.add(_id);
  // Only the keys are taken, never the values stored under them. A record without slots gives an
  // empty list.
  const slots = Object.keys(videoZib[ZibFieldKeys.POWERUP_SLOTS] ?? {});
  const applied = videoZib[ZibFieldKeys.APPLIED_POWERUPS]?.[Video];
  // An address that is present but yields no id shows as hasAddress true, an empty one as false. A
  // record with no creation time is sent as 1970-01-01T00:00:00.000Z, since 0 stands in for it.
  reportErrorToSentry("Video zib has no usable YouTube link", {
    tags: { zibId: _id },
    extra: {
      hasAddress: addressOfVideo(videoZib) !== "",
      hasSlot: slots.some((code) => code.endsWith(PowerupSlotCodes.Video.URL)),
      slots,
      slotsBefore: Object.keys(videoZib[ZibFieldKeys.POWERUP_SLOTS_HISTORY] ?? {}),
      isApplied: !!applied?.v,
      version: videoZib.v,
      createdAt: new Date(videoZib[ZibFieldKeys.CREATED_AT] ?? 0).toISOString(),
    },
  });
}
