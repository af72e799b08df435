/*
 * Keeps how one document is shared in a reactive variable and carries out the actions that change
 * it. load() fills the state step by step; the actions then pass through run(), which admits one
 * at a time, marks the state busy and turns errors into toasts. Results are merged into the state
 * by change(). Apart from that, settleSharing asks about documents that are about to be deleted or
 * made private and ends their sharing one by one, looking each article up anew instead of using a
 * DocumentSharing.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { confirmNoPrivateChildren } from "#client/editor/note_views/shared_notes.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { classSharing } from "../needs.ts";
import { findArticleOf, PublishingLevel } from "../requests/article_requests.ts";
import {
  hasChangedSincePublished,
  levelForClass,
  publishFolderOrDocument,
  reasonAgainstPublishing,
  unpublishDocument,
} from "./publish_document.ts";

interface Sharing {
  /** Nothing while it is asked. */
  isKnown: boolean;
  /** Nobody could say how it is shared. */
  hasFailed?: boolean;
  /**
   * Present when others can read an article of this document. For a file it stays empty, even when
   * a class has its plan.
   */
  articleId?: string;
  /**
   * Set and cleared together with `articleId`.
   */
  level?: PublishingLevel;
  classId?: string;
  groupIds?: readonly string[];
  /** Since the version that others read. */
  isChanged?: boolean;
  /** Why there is nothing to share. */
  emptyReason?: string;
  /**
   * "publishing" also covers updating and unsharing. While it is set, run() turns further actions
   * away.
   */
  busy?: "class" | "publishing";
}

/** How a document is shared, and what can be done about it. Each action tells of its own failure. */
export class DocumentSharing {
  private readonly current = new ReactiveVar<Sharing>({ isKnown: false }, Object.is, "documentSharing");

  constructor(readonly document: ZibObject) {}

  /** Reactive. */
  get state(): Sharing {
    return this.current.get();
  }

  /** Of a file others get the plan, and only in a class. */
  get isFile(): boolean {
    return this.document.isLearningSourceFile();
  }

  /** Who can find it once a class has it. */
  get levelInClass(): PublishingLevel {
    // The article's own level comes first, so giving a public document to a class does not make it
    // look less public.
    return this.state.level ?? levelForClass();
  }

  async load(): Promise<void> {
    if (this.isFile) {
      // For a file the class is noted on the document itself, so nothing is asked and the state is
      // known at once.
      const classId = this.document[ZibFieldKeys.LEARN_PDF_STATE]?.sharedLearningOutlineClassId;
      return this.change({ isKnown: true, classId });
    }
    // Needed for a second attempt: it brings the spinner back and takes the failure away.
    this.change({ isKnown: false, hasFailed: false });
    try {
      this.change({ emptyReason: await reasonAgainstPublishing(this.document) });
      // Needs a signed-in account, as the article is looked up by document and user.
      const article = await findArticleOf(this.document._id, Accounts.userId()!);
      // With no article the empty object makes all three fields undefined, which clears what an
      // earlier load had left.
      const { _id: articleId, groupIds, publishingLevel: level } = article ?? {};
      // Known from here on, before the two slower answers below. If one of those fails,
      // `articleId` is already set and the popover goes on showing the options.
      this.change({ isKnown: true, articleId, groupIds, level });
      if (!article) return;
      this.change({ isChanged: await hasChangedSincePublished(this.document) });
      this.change({ classId: await classSharing().classOf(article._id) });
    } catch (error) {
      console.warn("Whether the document is shared is not known", error);
      // Shared anew by its address, a public one would no longer be found.
      this.change({ isKnown: true, hasFailed: !this.state.articleId });
    }
  }

  /** For its address. A document that is shared already is left as it is. */
  async ensureShared(): Promise<string | undefined> {
    // Without an article it is shared at the level where only the link leads to it.
    return this.state.articleId ?? this.shareAt(PublishingLevel.UNLISTED);
  }

  /** Answers the article; nothing when the user thought better of it, or when it failed. */
  async shareAt(publishingLevel: PublishingLevel): Promise<string | undefined> {
    const failure = translate("Failed to share this document.");
    return this.run("publishing", failure, () => this.publish(publishingLevel));
  }

  /** The readers get what stands there now. */
  async update(): Promise<void> {
    // Publishing again needs the present level, so that an update does not change who can find the
    // document.
    const { articleId, level } = this.state;
    if (!articleId || !level) return;
    await this.run("publishing", translate("Failed to update the shared document."), async () => {
      // Decides the way: an article in a class is updated through the class, any other is
      // published again at its level.
      const classId = await this.findClass(articleId);
      if (!classId) {
        // publish() answers nothing when the document is empty or the user declines, so success is
        // not announced then.
        if (await this.publish(level)) toast.success(translate("Others see the new version now."));
      } else if (await classSharing().update(this.document, classId, articleId)) this.change({ isChanged: false });
    });
  }

  async unshare(): Promise<void> {
    const { articleId } = this.state;
    // Asked before run(), so the state is not busy while the question is open.
    if (!articleId || !(await confirmUser(translate("Do you want to unshare the document?")))) return;
    await this.run("publishing", translate("Failed to unshare this document."), async () => {
      const classId = await this.findClass(articleId);
      if (classId) {
        // The class goes first. If unpublishing then fails, the state already says that no class
        // has the document, but keeps the article.
        await classSharing().unshare(classId, articleId);
        this.change({ classId: undefined });
      }
      // The article is forgotten only when it is really gone; otherwise "Unshare" has to stay
      // within reach.
      const isGone = await unpublishDocument(this.document, articleId);
      if (isGone) this.change({ articleId: undefined, groupIds: undefined, level: undefined });
      else toast.warning(translate("The document is still shared."));
    });
  }

  async shareWithClass(classId: string): Promise<void> {
    // Has no failure text of its own, so run() falls back on the one about courses.
    const shared = await this.run("class", undefined, () => classSharing().share(this.document, classId));
    // A file notes just its class. Any other document now has an article too, and its id, level
    // and freshness are recorded with it.
    if (shared && this.isFile) this.change({ classId });
    else if (shared)
      this.change({
        articleId: shared.itemId,
        level: this.levelInClass,
        classId,
        isChanged: false,
      });
  }

  /** It may not be known yet, or not have been when the document was opened. */
  private async findClass(articleId: string): Promise<string | undefined> {
    // Asks only when the state has no class, and stores the answer so that the popover shows it as
    // well.
    const classId = this.state.classId ?? (await classSharing().classOf(articleId));
    this.change({ classId });
    return classId;
  }

  private async publish(publishingLevel: PublishingLevel): Promise<string | undefined> {
    // Checked anew, as the document may have been filled or emptied since load().
    const emptyReason = await reasonAgainstPublishing(this.document);
    this.change({ emptyReason });
    if (emptyReason) return void toast.error(emptyReason);
    // Comes before anything is sent, so declining leaves the document as it was.
    if (!(await confirmNoPrivateChildren(this.document))) return undefined;
    const articleId = await publishFolderOrDocument(this.document, { publishingLevel });
    this.change({ articleId, level: publishingLevel, isChanged: false });
    return articleId;
  }

  private async run<T>(busy: Sharing["busy"], failure: string | undefined, action: () => Promise<T>) {
    // Answers undefined, just as after a failure. Nothing is awaited between this check and
    // setting `busy`, so two quick clicks can't both get through.
    if (this.state.busy) return undefined;
    this.change({ busy });
    try {
      // The `await` is needed: without it a rejection would miss the catch below, and `busy` would
      // be cleared while the action still ran.
      return await action();
    } catch (error) {
      captureException(error, { extra: { what: "Sharing a document failed" } });
      // The error's own message comes first, then the action's text, then the general one.
      toast.error(messageOf(error) || failure || translate("Failed to share to course."));
      return undefined;
    } finally {
      this.change({ busy: undefined });
    }
  }

  /**
   * Merges over the current state. A key given as undefined clears its field, while a key left out
   * keeps it. The old state is read without subscribing to it.
   */
  private change(changes: Partial<Sharing>): void {
    this.current.set({ ...this.current.getNonReactive(), ...changes });
  }
}

/**
 * Of 7 documents the hint names 5 and adds "and 2 more"; with 5 or fewer nothing is added.
 */
const MOST_NAMED = 5;

/** Of documents that others would go on reading once they are deleted or private. Answers whether that is settled. */
export async function settleSharing(documents: readonly ZibObject[]): Promise<boolean> {
  const isOne = documents.length === 1;
  const names = documents.slice(0, MOST_NAMED).map((document) => `“${truncateTitle(titleOrUntitled(document))}”`);
  const others = documents.length - names.length;
  const question = isOne
    ? translate("Do you want to unshare the document as well?")
    : translate("Do you want to unshare {{count, number}} documents as well?", { count: documents.length });
  const wantsToUnshare = await confirmUser(question, {
    hint: names.join(", ") + (others > 0 ? ` ${translate("and {{count, number}} more", { count: others })}` : ""),
    acceptButtonLabel: translate("Unshare"),
    cancelButtonLabel: isOne ? translate("Keep it shared") : translate("Keep them shared"),
  });
  // Keeping them shared is a decision too, so the matter counts as settled.
  if (!wantsToUnshare) return true;
  if (!onlineFlag.triggered) {
    toast.warning(translate("You are offline. Please unshare the document manually when you are back online."));
    // Not settled: the user wanted to unshare, and nothing was done.
    return false;
  }
  const failed: ZibObject[] = [];
  // One after another; endSharing answers false instead of throwing, so a failure does not keep
  // the rest from being tried.
  for (const document of documents) if (!(await endSharing(document))) failed.push(document);
  // Once it is gone, nobody finds the way to do it by hand.
  for (const document of failed) {
    const text = "There was an error unsharing “{{title}}”. Please unshare it manually.";
    toast.error(translate(text, { title: truncateTitle(titleOrUntitled(document)) }));
  }
  return failed.length === 0;
}

/**
 * Answers true when no article is left, which includes a document that had none. Errors are
 * reported here and count as false.
 */
async function endSharing(document: ZibObject): Promise<boolean> {
  try {
    const article = await findArticleOf(document._id, Accounts.userId()!);
    const classId = article && (await classSharing().classOf(article._id));
    // Taken from the class before the article is unpublished, in the same order as in unshare().
    if (classId) await classSharing().unshare(classId, article._id);
    return !article || (await unpublishDocument(document, article._id));
  } catch (error) {
    captureException(error, { extra: { what: "Unsharing a document failed" } });
    return false;
  }
}
