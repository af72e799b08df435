/*
 * Shows what the server has to tell the person in a small popup. The list component asks for the
 * notifications once it is mounted, and answers in one of four ways: an error with a way to retry,
 * a spinner, an empty note or the sorted list. Each row is a button that leads to its subject when
 * it has a path within the app, and is disabled otherwise.
 */
import type { ReactElement } from "react";
import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { dateAndTime } from "#client/ui/display/time_words.ts";
import { useAsyncWithLoader } from "#client/ui/hooks/use_async.ts";
import {
  CommentIcon,
  ExamPadFilledIcon,
  FireStreakIcon,
  GroupIcon,
  NotificationsIcon,
  TextDocumentIcon,
  UserIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { router } from "#client/window/routes/page_router.ts";
import { isOwnPath } from "#client/window/routes/router.ts";

/** A later backend may have further kinds. */
const icons: Record<string, Icon | undefined> = {
  STREAK: FireStreakIcon,
  EXAM_SCHEDULER: ExamPadFilledIcon,
  INVITE: GroupIcon,
  NEW_FOLLOWER: UserIcon,
  DOCUMENT_ADDED_TO_GROUP: TextDocumentIcon,
  NEW_COMMENT: CommentIcon,
};

/**
 * The kind is a plain string and not a closed set, so an unknown one still fits this schema and
 * only loses its own icon.
 */
const notificationList = z.array(
  z.object({
    _id: z.string(),
    type: z.string(),
    text: z.string(),
    createdAt: z.number(),
    /** The address of what it is about. */
    path: z.string().optional(),
  }),
);
type Notification = z.infer<typeof notificationList>[number];

export function openNotificationsPopup(): void {
  setPopupContent(<Notifications />, { title: translate("Notifications"), size: "sm" });
}

/** What the backend has to tell the person, the newest first. */
function Notifications(): ReactElement {
  const { error, recompute, state } = useAsyncWithLoader(
    () => callServerApi("/notifications/get_notifications", { method: "POST", data: {}, schema: notificationList }),
    [],
  );
  // Tested before the spinner: a load that failed leaves nothing to show, and the next check would
  // spin on.
  if (error) {
    // A further failure shows here too.
    return (
      <EmptyState
        title={translate("They could not be loaded.")}
        action={<Button onClick={() => recompute().catch(() => {})}>{translate("Try again")}</Button>}
      />
    );
  }
  // Must come before the length is read, as there is no list until the answer has arrived.
  if (!state) return <CenteredSpinner />;
  if (state.length === 0) return <EmptyState icon={NotificationsIcon} title={translate("Nothing new")} />;
  // The sort makes a copy and leaves the loaded state as it was. Times 100, 300, 200 come out as
  // 300, 200, 100.
  return (
    <ul className="-mx-2 flex flex-col gap-0.5 text-ui">
      {state
        .toSorted((one, other) => other.createdAt - one.createdAt)
        .map((notification) => (
          <li key={notification._id}>
            <NotificationRow {...notification} />
          </li>
        ))}
    </ul>
  );
}

function NotificationRow({ createdAt, path, text, type }: Notification): ReactElement {
  // A kind without an entry in the table gets the general icon.
  const RowIcon = icons[type] ?? NotificationsIcon;
  // The popup is gone before the route changes. The path is there whenever this runs, since the
  // button is disabled without one.
  const open = async () => {
    await closePopup();
    router.goToPath(path!);
  };
  return (
    <button
      type="button"
      disabled={!path || !isOwnPath(path)}
      className="flex w-full items-start gap-3 rounded-sm p-2 text-start transition-colors enabled:hover:zq-clr-background-secondary"
      onClick={() => void open()}
    >
      <RowIcon size={16} className="mt-0.5 shrink-0 zq-clr-content-secondary" />
      <span className="min-w-0">
        <span className="block">{text}</span>
        <span className="block text-sm zq-clr-content-tertiary">{dateAndTime(createdAt)}</span>
      </span>
    </button>
  );
}
