/*
 * Shows the share button and the popup behind it, where a document is shared by link, publicly or
 * with a class. The popover makes one DocumentSharing when it mounts, starts its load and redraws
 * from its reactive state, so the article, its level and its class are not copied here. The
 * popover itself remembers only which view is open. Buttons call the actions of DocumentSharing,
 * which write their results into that state and report their own failures as toasts. Options draws
 * the starting view, and the views for a class or for the public return to it when their action
 * ends.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CenteredSpinner, Spinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  BookOpenTextIcon,
  CheckIcon,
  ChevronLeftIcon,
  ChevronRightIcon,
  LinkV2Icon,
  UploadIcon,
  WebsiteIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { type AttendedClass, classSharing } from "../needs.ts";
import { fetchGroup, PublishingLevel } from "../requests/article_requests.ts";
import { DocumentSharing } from "./share_state.ts";

/** In the top bar, for who is signed in to a backend. */
export function ShareButton({ document }: { document: ZibObject }): ReactElement {
  // The `key` matters: SharePopover keeps the DocumentSharing from its first render, so a
  // different document has to remount it, or its actions would still apply to the earlier one.
  return (
    <PopupWithTrigger
      placement="bottom-end"
      renderContent={() => <SharePopover key={document._id} document={document} />}
    >
      <Button kind="quiet" startEnhancer={UploadIcon}>
        <span className="@max-[420px]:sr-only">{translate("Share")}</span>
      </Button>
    </PopupWithTrigger>
  );
}

/**
 * "options" comes first and leads to "public" and "classes"; "anotherClass" is reached from the
 * list of classes. State that is unknown, failed or empty takes precedence over the view.
 */
type View = "anotherClass" | "classes" | "options" | "public";

/** How long the green line stays. */
const COPIED_MS = 4000;

/**
 * Cases are tried in order: still unknown, failed, nothing to share, then the chosen view. A new
 * case has to be placed with that order in mind.
 */
function SharePopover({ document }: { document: ZibObject }): ReactElement {
  // The initializer runs once per mount, so the load, the subscription and the handlers all work
  // on the same instance.
  const [sharing] = useState(() => new DocumentSharing(document));
  const state = useReactive(() => sharing.state, [sharing], "documentSharing");
  // Read reactively, so the list follows the attended classes while the popover is open.
  const classes = useReactive(() => classSharing().classes(), [], "attendedClasses");
  const [view, setView] = useState<View>("options");
  // `void` keeps the promise from being returned, as React would take a returned value for the
  // cleanup function.
  useEffect(() => void sharing.load(), [sharing]);
  const back = () => setView("options");
  // Goes back after a failure too: shareWithClass resolves either way, because its errors have
  // already become a toast.
  const shareWithClass = (classId: string) => sharing.shareWithClass(classId).then(back);
  // Capitalised because JSX takes lower-case names for plain elements. It can be missing, hence
  // the checks before it is used.
  const { ClassChoice } = classSharing();

  // An empty document that still has an article is not stopped by `emptyReason`, so that what was
  // shared before can still be unshared.
  const { articleId, emptyReason, hasFailed, isKnown } = state;
  // load() sets `isKnown` to false again for a document that is no file, so "Try again" brings
  // this spinner back. The return stands below all hooks, which React needs to be called in the
  // same order on each render.
  if (!isKnown)
    return (
      <div className="h-40 w-[376px] max-w-full">
        <CenteredSpinner />
      </div>
    );
  // By the time the test for "anotherClass" is reached, "options" and "public" are dealt with, so
  // the view "classes" with an empty list lands on the class choice. Its back button then leads to
  // the options, since going to "classes" would show the same view again.
  return (
    <div data-test="Share Popover" className="flex w-[376px] max-w-full flex-col gap-3 p-4 text-ui">
      {hasFailed ? (
        <div className="flex items-center gap-3">
          <p className="min-w-0 flex-1">{translate("Whether this document is shared could not be found out.")}</p>
          <Button onClick={() => void sharing.load()}>{translate("Try again")}</Button>
        </div>
      ) : emptyReason && !articleId ? (
        <div>
          <p className="font-semibold">{translate("Add notes or cards to share")}</p>
          <p className="text-sm zq-clr-content-secondary">{emptyReason}</p>
        </div>
      ) : view === "options" ? (
        <Options sharing={sharing} state={state} classes={classes} onView={setView} />
      ) : view === "public" ? (
        <>
          <ViewHeading onBack={back}>{translate("Share publicly")}</ViewHeading>
          <p className="zq-clr-content-secondary">
            {translate("Everyone can find “{{name}}” with all that stands in it, and read it under your name.", {
              name: titleOrUntitled(document),
            })}
          </p>
          <Button
            kind="primary"
            className="self-end"
            isLoading={!!state.busy}
            onClick={() => void sharing.shareAt(PublishingLevel.PUBLIC).then(back)}
          >
            {translate("Share publicly")}
          </Button>
        </>
      ) : view === "anotherClass" || classes.length === 0 ? (
        <>
          <ViewHeading onBack={classes.length === 0 ? back : () => setView("classes")}>
            {translate("Share to a course")}
          </ViewHeading>
          {ClassChoice && <ClassChoice onJoin={shareWithClass} />}
        </>
      ) : (
        <>
          <ViewHeading onBack={back}>{translate("Share to a course")}</ViewHeading>
          <div className="-mx-2 flex flex-col">
            {classes.map(({ classId, label }) => (
              <button
                key={classId}
                type="button"
                disabled={!!state.busy}
                className="h-9 truncate rounded-md px-2 text-start font-medium hover:zq-clr-background-secondary"
                onClick={() => void shareWithClass(classId)}
              >
                {label}
              </button>
            ))}
            {ClassChoice && (
              <button
                type="button"
                disabled={!!state.busy}
                className="h-9 truncate rounded-md px-2 text-start zq-clr-content-secondary hover:zq-clr-background-secondary"
                onClick={() => setView("anotherClass")}
              >
                {translate("Another class…")}
              </button>
            )}
          </div>
          {state.busy && (
            <p role="status" className="flex items-center gap-2 text-sm zq-clr-content-secondary">
              <Spinner size={14} />
              {sharing.isFile
                ? translate("Its study plan is being prepared for the class. You need not wait here.")
                : translate("It is being shared…")}
            </p>
          )}
        </>
      )}
    </div>
  );
}

/**
 * The caller decides where back leads, because the class choice is reached by two ways.
 */
function ViewHeading({ children, onBack }: { children: string; onBack(): void }): ReactElement {
  return (
    <h3 className="-ms-1 flex items-center gap-1 font-semibold">
      <IconButton icon={ChevronLeftIcon} size="small" label={translate("Back")} onClick={onBack} />
      {children}
    </h3>
  );
}

/**
 * `state` is handed down next to `sharing` because the popover does the subscribing; a new state
 * redraws the options, and getters such as `levelInClass` are read afresh with it.
 */
interface OptionsProps {
  sharing: DocumentSharing;
  /**
   * The type is looked up through the class, as the interface behind it is not exported.
   */
  state: DocumentSharing["state"];
  classes: readonly AttendedClass[];
  onView(view: View): void;
}

/**
 * A file gets only the row for classes. The footer with "Unshare" and "Update" needs an article
 * id, and neither load() nor shareWithClass() sets one for a file.
 */
function Options({ classes, onView, sharing, state }: OptionsProps): ReactElement {
  // Group ids are missing until an article has been found, so they default to an empty list.
  const { articleId, busy, classId, groupIds = [], isChanged, level } = state;
  const [isCopied, setCopied] = useState(false);
  // Becomes null when the row leaves the screen, which tells copyLink whether its green line could
  // still be seen.
  const linkRow = useRef<HTMLDivElement>(null);
  // Runs when `isCopied` changes, not with each copy: copying at 0 ms and again at 3000 ms still
  // hides the line at 4000 ms. The cleanup stops the timer if the popover closes first.
  useEffect(() => {
    const timer = isCopied && setTimeout(() => setCopied(false), COPIED_MS);
    return () => void (timer && clearTimeout(timer));
  }, [isCopied]);
  // Copying may have to share the document first, with the link as the only way to it. A document
  // that already has an article keeps its level.
  const copyLink = async () => {
    // No id means that the user declined, that sharing failed or that another action was running.
    // Declining needs no message and a failure has shown its own, so nothing is said here.
    const id = await sharing.ensureShared();
    if (!id) return;
    // Catches a clipboard that the browser refuses. The document stays shared then, as the article
    // exists before the address is written.
    try {
      await navigator.clipboard.writeText(`${webAppBaseUrl}/article/${encodeURIComponent(id)}`);
      // A question about private lines has taken its place.
      if (linkRow.current) setCopied(true);
      else toast.success(translate("Copied to your clipboard"));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  // Without an article the level is undefined, so the row that offers public sharing is shown.
  const isPublic = level === PublishingLevel.PUBLIC;
  // The document may be in a class that is not in this list; the row then says "Shared with a
  // class" instead of giving a label.
  const attended = classes.find((each) => each.classId === classId);
  // The link button spins only while a first article is being made. Updating and unsharing are
  // "publishing" as well, but by then there is an `articleId`. Once a class has the document, the
  // class row gets no `onChoose` and only informs.
  return (
    <>
      {!sharing.isFile && (
        <>
          <div ref={linkRow} className="flex items-center gap-3">
            <OptionTexts
              icon={LinkV2Icon}
              title={translate("Share by link")}
              description={translate("Anyone with the link can read it")}
            />
            <Button kind="primary" isLoading={busy === "publishing" && !articleId} onClick={() => void copyLink()}>
              {translate("Copy Link")}
            </Button>
          </div>
          {isCopied && (
            <p role="status" className="-mt-2 flex items-center gap-2 ps-7 text-(--success) text-sm">
              <CheckIcon size={14} />
              {translate("Copied to your clipboard")}
            </p>
          )}
          {isPublic ? (
            <div className="flex items-center gap-3">
              <OptionTexts
                icon={WebsiteIcon}
                title={translate("Shared publicly")}
                description={translate("Everyone can find it and read it")}
              />
              <Button disabled={!!busy} onClick={() => void sharing.shareAt(PublishingLevel.UNLISTED)}>
                {translate("Only with the link")}
              </Button>
            </div>
          ) : (
            <OptionRow
              icon={WebsiteIcon}
              title={translate("Share publicly")}
              description={translate("Everyone can find it and read it")}
              onChoose={() => onView("public")}
            />
          )}
        </>
      )}
      <OptionRow
        icon={BookOpenTextIcon}
        title={attended?.label ?? (classId ? translate("Shared with a class") : translate("Share to a course"))}
        description={
          sharing.isFile
            ? translate("Its members get the study plan")
            : sharing.levelInClass === PublishingLevel.PUBLIC
              ? translate("Everyone can find it, not only its members")
              : translate("Its members find it among their files")
        }
        onChoose={classId ? undefined : () => onView("classes")}
      />
      {groupIds.length > 0 && (
        <div className="flex flex-wrap gap-1.5 empty:hidden">
          {groupIds.map((groupId) => (
            <SharedGroupChip key={groupId} groupId={groupId} />
          ))}
        </div>
      )}
      {articleId && (
        <div className="flex items-center gap-2 border-t pt-3">
          <span className="min-w-0 flex-1 text-sm zq-clr-content-secondary">
            {isChanged ? translate("Your latest changes aren’t in it") : translate("Others see the latest version")}
          </span>
          <Button kind="quiet" disabled={!!busy} onClick={() => void sharing.unshare()}>
            {translate("Unshare")}
          </Button>
          {isChanged && (
            <Button isLoading={!!busy} onClick={() => void sharing.update()}>
              {translate("Update")}
            </Button>
          )}
        </div>
      )}
    </>
  );
}

/** Nothing while its name is not known. */
function SharedGroupChip({ groupId }: { groupId: string }): ReactElement | null {
  // Each chip loads its own group, so one that fails or is slow does not hold up the others.
  const group = useAsync(async () => {
    try {
      return await fetchGroup(groupId);
    } catch (error) {
      // `void` turns the failure into undefined, which looks the same as still loading: the chip
      // stays away and the user is not disturbed.
      return void console.warn("A group could not be loaded", error);
    }
  }, [groupId]);
  // When no chip draws anything, `empty:hidden` on the surrounding row removes the gap it would
  // leave.
  if (!group) return null;
  return (
    <a
      href={`${webAppBaseUrl}/group/${encodeURIComponent(groupId)}`}
      target="_blank"
      rel="noopener noreferrer"
      className="max-w-full truncate rounded-full border px-2.5 py-0.5 text-sm hover:zq-clr-background-secondary"
    >
      {group.name}
    </a>
  );
}

/**
 * `icon` is a component and not an element, so that OptionTexts can set its size and colour.
 */
interface OptionTextsProps {
  icon: Icon;
  title: string;
  description: string;
}

/**
 * Returns a fragment, so the caller has to supply the flex row that the icon and the texts are
 * laid out in.
 */
function OptionTexts({ description, icon: OptionIcon, title }: OptionTextsProps): ReactElement {
  return (
    <>
      <OptionIcon size={16} className="shrink-0 zq-clr-content-secondary" />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{title}</span>
        <span className="block text-sm zq-clr-content-secondary">{description}</span>
      </span>
    </>
  );
}

/** Without `onChoose` it only says how things are. */
function OptionRow({ onChoose, ...texts }: OptionTextsProps & { onChoose?(): void }): ReactElement {
  // A plain element instead of a disabled button, so that a row with nothing to choose takes no
  // keyboard focus.
  if (!onChoose)
    return (
      <div className="flex items-center gap-3">
        <OptionTexts {...texts} />
      </div>
    );
  // The arrow promises a further view; it is mirrored for scripts that run from right to left.
  return (
    <button
      type="button"
      className="-mx-2 flex items-center gap-3 rounded-md px-2 py-1 text-start hover:zq-clr-background-secondary"
      onClick={onChoose}
    >
      <OptionTexts {...texts} />
      <ChevronRightIcon size={16} className="shrink-0 zq-clr-content-tertiary rtl:-scale-x-100" />
    </button>
  );
}
