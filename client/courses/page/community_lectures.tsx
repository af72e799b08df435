/*
 * Shows what classmates have shared, lecture by lecture, below a course that belongs to a class.
 * CommunityLectures loads the class and hands course, items and onDeleted down through the rows.
 * Each shared item is compared with the user's own files, and the result decides both the label on
 * its row and what the dialog behind it offers. Deleting an item goes the other way: onDeleted
 * raises a counter in CommunityLectures, which makes it load the class again.
 */
import { type ReactElement, useRef, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { isAdministrator, isSignedOut } from "#client/settings/account/accounts.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { CommunityUnlockTools } from "#client/ui/display/tool_pills.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FlashcardSharedOutlineIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { deleteForEverybody } from "../classes/class_moderation.ts";
import { type ClassLecture, getClass, normalTitle, type SharedClassItem } from "../classes/class_platform.ts";
import { countOwnSharedItems, ownZibIdOfSharedItem } from "../classes/own_shared_items.ts";
import { addLectureFiles } from "../files/lecture_files.ts";
import { contentSharing, courseTools } from "../needs.ts";
import { classIdOf } from "../record/course_class.ts";
import type { CourseItems } from "../record/course_items.ts";
import { formatDay } from "./course_calendar.tsx";

const { SavedSharedArticleStudy, SavedSharedLearningOutline } = BuiltInPowerupCode;

interface CommunityLecturesProps {
  course: ZibObject;
  items: CourseItems;
}

/** What the class has shared, by its lectures. Nothing for a course that is only the user's. */
export function CommunityLectures({ course, items }: CommunityLecturesProps): ReactElement | null {
  // Undefined without a backend, when signed out, or for a course without a class. The loader
  // below then answers an empty list without a request, and the section is not rendered.
  const classId = useReactive(
    () => (isBackendInReach() && !isSignedOut() ? classIdOf(course) : undefined),
    [course],
    "CommunityLectures",
  );
  // A plan may reach the class while its course is on screen.
  const ownItems = useReactive(countOwnSharedItems, [], "CommunityLectures.ownItems");
  // Its value is not shown anywhere. It is a dependency of the loading below, as ownItems is, so
  // that raising it fetches the lectures again.
  const [deletions, setDeletions] = useState(0);
  const lectures = useAsync(async () => {
    if (!classId) return [];
    // A failed request becomes undefined in reportFailure and then an empty list, so the course
    // page just goes without this section.
    return (await getClass(classId).catch(reportFailure))?.lectures ?? [];
  }, [classId, deletions, ownItems]);
  if (!lectures?.length) return null;
  // Counts up from the latest state, so two deletions from the same render still give two steps.
  const onDeleted = () => setDeletions((count) => count + 1);
  return (
    <section className="mt-6 border-t pt-6">
      <h3 className="mb-1 font-semibold text-ui">{translate("Shared in your class")}</h3>
      <ol className="flex flex-col gap-1">
        {lectures.map((lecture, index) => (
          <CommunityLectureRow key={lecture._id} {...{ course, items, lecture, onDeleted }} number={index + 1} />
        ))}
      </ol>
    </section>
  );
}

/**
 * Answers undefined explicitly, because its result stands in for the class in the `catch` above.
 * The user sees no message.
 */
function reportFailure(error: unknown): undefined {
  console.warn("What the class has shared could not be loaded", error);
  return undefined;
}

interface SharedItemProps extends CommunityLecturesProps {
  /** Told when an administrator has taken it from the class. */
  onDeleted(): void;
}

interface CommunityLectureRowProps extends SharedItemProps {
  lecture: ClassLecture;
  number: number;
}

/**
 * The number is the place in the list, counted from 1, and not something the lecture carries.
 * `around` holds what the rows below need: course, items and onDeleted.
 */
function CommunityLectureRow({ lecture, number, ...around }: CommunityLectureRowProps): ReactElement {
  // A lecture may come without items, and it is listed all the same with "nothing shared yet".
  const shared = lecture.items ?? [];
  // An empty text stands for no date. With items the line shows the date alone, or nothing;
  // without items it reads "Nov 5 · nothing shared yet", or only the second half where there is no
  // date.
  const date = lecture.date ? formatDay(lecture.date) : "";
  return (
    <li className="flex gap-1 text-ui">
      <span className="w-8 shrink-0 pt-[5px] zq-clr-content-secondary">
        {translate("L{{number, number}}", { number })}
      </span>
      <div className="min-w-0 flex-1">
        <div className="flex h-[30px] items-center gap-3">
          <span className="min-w-0 flex-1 truncate font-medium">{lecture.title}</span>
          <span className="text-sm zq-clr-content-tertiary">
            {shared.length > 0
              ? date
              : date
                ? translate("{{date}} · nothing shared yet", { date })
                : translate("nothing shared yet")}
          </span>
        </div>
        {shared.map((item) => (
          <SharedLessonRow key={item.itemId} item={item} {...around} />
        ))}
      </div>
    </li>
  );
}

/** What the user has of it already. */
interface OwnFile {
  file: ZibObject;
  /**
   * How sure the match is: "saved" and "sharedByUser" rest on ids, "sameName" on the title alone.
   */
  relation: "saved" | "sharedByUser" | "sameName";
}

/** Reactive. A name alone is only a guess: two files can share it. */
function findOwnFile({ itemId, title }: SharedClassItem, { lectures, otherFiles }: CourseItems): OwnFile | undefined {
  // The checks run from the surest to the weakest, and the first hit wins. A file the user shared
  // is looked up by its own id, so it is found even if it is not among this course's items.
  const sharedId = ownZibIdOfSharedItem(itemId);
  const own = sharedId && getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(sharedId);
  if (own) return { file: own, relation: "sharedByUser" };
  const files = [...otherFiles, ...lectures.flatMap(({ files }) => files)];
  // A shared item is saved as an article or as an outline, each with its own property for the id,
  // so both are compared with the same itemId.
  const isSaved = (file: ZibObject) =>
    file.getPowerupProperty(SavedSharedArticleStudy, PowerupSlotCodes.SavedSharedArticleStudy.ArticleId) === itemId ||
    file.getPowerupProperty(SavedSharedLearningOutline, PowerupSlotCodes.SavedSharedLearningOutline.OutlineId) ===
      itemId;
  const saved = files.find(isSaved);
  if (saved) return { file: saved, relation: "saved" };
  // Comes last, so that a file that merely has the same name cannot hide the one that was really
  // saved. Both titles go through normalTitle, and where several files match, the first is taken,
  // those outside the lectures before those within.
  const named = files.find((file) => normalTitle(file.getKeyAsString()) === normalTitle(title));
  return named && { file: named, relation: "sameName" };
}

/**
 * A function and not a constant, so that the texts are translated when a row is rendered and not
 * when the module loads.
 */
const nameOfRelation = (relation: OwnFile["relation"]): string =>
  ({
    saved: translate("In your notes"),
    sharedByUser: translate("Shared by you"),
    sameName: translate("You have it too"),
  })[relation];

function SharedLessonRow(props: SharedItemProps & { item: SharedClassItem }): ReactElement {
  const { item, items } = props;
  // A title of spaces alone would leave an empty row and an empty popup heading.
  const title = item.title.trim() || translate("Untitled document");
  // The row follows changes in the user's files, but the dialog gets the match as it was at the
  // click, since it is passed along as a plain prop.
  const own = useReactive(() => findOwnFile(item, items), [items, item], "sharedLesson");
  return (
    <button
      type="button"
      className="-mx-2 flex h-[30px] w-full items-center gap-2 rounded-sm px-2 text-start zq-clr-content-secondary hover:zq-clr-background-secondary"
      onClick={() => setPopupContent(<CommunityUnlockDialog {...props} own={own} />, { title, size: "sm" })}
    >
      <FlashcardSharedOutlineIcon size={15} className="shrink-0" />
      <span className="min-w-0 flex-1 truncate">{title}</span>
      {own && <span className="text-sm zq-clr-content-tertiary">{nameOfRelation(own.relation)}</span>}
    </button>
  );
}

interface UnlockDialogProps extends SharedItemProps {
  item: SharedClassItem;
  own?: OwnFile;
}

/** What a classmate has shared is a plan or a text. With the file itself one learns best. */
function CommunityUnlockDialog({ course, item, items, onDeleted, own }: UnlockDialogProps): ReactElement {
  const input = useRef<HTMLInputElement>(null);
  // The dialog closes only after the item has been taken over. If that throws, it stays open below
  // the toast, and the user can try again.
  const openShared = async () => {
    try {
      await contentSharing().open?.({ type: item.itemType, id: item.itemId }, course);
      await closePopup();
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  // The other way round than in openShared: the dialog is closed first, so that closing cannot hit
  // what the preview puts on screen.
  const read = async () => {
    await closePopup();
    const title = item.title.trim() || translate("Untitled document");
    await contentSharing().preview?.({ type: item.itemType, id: item.itemId, title }, course);
  };
  const openOwn = async () => {
    await closePopup();
    if (own) courseTools().open(own.file);
  };
  // The files are already in hand as an argument, so it does no harm that closing the dialog
  // removes the input they came from.
  const addFiles = async (files: readonly File[]) => {
    await closePopup();
    await addLectureFiles(course, files, items.lectures);
  };
  // Loaded on the click, since only administrators are offered this row and the rest of the page
  // does not need the module.
  const writeMail = async () => (await import("../classes/class_administration.tsx")).openItemMail(item);
  const remove = async () => {
    await closePopup();
    // The list is loaded again only if the item was really deleted. onDeleted belongs to
    // CommunityLectures, so it still works after this dialog is gone.
    if (await deleteForEverybody(item)) onDeleted();
  };
  // Which rows appear depends on the relation. For an item the user shared, reading it and opening
  // the own file remain. For "saved" or "sameName", saving is offered too. Without a match, "Add
  // it" takes the place of "Open". Administrators get two more rows in every case.
  return (
    <div className="flex flex-col gap-4">
      {own?.relation !== "sharedByUser" && <CommunityUnlockTools />}
      <CommunityUnlockRow
        title={translate("See what was shared")}
        detail={translate("Nothing goes to your notes yet.")}
        action={translate("Read")}
        onClick={() => void read()}
      />
      {own?.relation !== "sharedByUser" && (
        <CommunityUnlockRow
          title={translate("Learn from what was shared")}
          detail={translate("It goes to your notes, in this course.")}
          action={translate("Save")}
          primary
          onClick={() => void openShared()}
        />
      )}
      {own ? (
        <CommunityUnlockRow
          title={translate("Open my file")}
          detail={nameOfRelation(own.relation)}
          action={translate("Open")}
          onClick={() => void openOwn()}
        />
      ) : (
        <CommunityUnlockRow
          title={translate("Do you have the file too?")}
          detail={translate("With its pages beside you, you see where everything comes from.")}
          action={translate("Add it")}
          onClick={() => input.current!.click()}
        />
      )}
      {isAdministrator() && (
        <>
          <CommunityUnlockRow
            title={translate("Should the class know of it?")}
            detail={translate("You write an email, and see it before it goes out.")}
            action={translate("Write")}
            onClick={() => void writeMail()}
          />
          <CommunityUnlockRow
            title={translate("Does it not belong here?")}
            detail={translate("The whole class loses it.")}
            action={translate("Delete")}
            onClick={() => void remove()}
          />
        </>
      )}
      <FileInput ref={input} onFiles={(files) => void addFiles(files)} />
    </div>
  );
}

interface CommunityUnlockRowProps {
  title: string;
  detail: string;
  action: string;
  primary?: boolean;
  onClick(): void;
}

/**
 * The click goes through trackClick, which gets the action text together with the handler, so a
 * new row in the dialog needs no tracking of its own.
 */
function CommunityUnlockRow({ action, detail, onClick, primary, title }: CommunityUnlockRowProps): ReactElement {
  return (
    <div className="flex items-center gap-3 text-ui">
      <div className="min-w-0 flex-1">
        <p className="font-medium">{title}</p>
        <p className="text-sm zq-clr-content-secondary">{detail}</p>
      </div>
      <Button
        size="small"
        kind={primary ? "primary" : undefined}
        onClick={trackClick("course", "CommunityUnlockDialog", action, onClick)}
      >
        {action}
      </Button>
    </div>
  );
}
