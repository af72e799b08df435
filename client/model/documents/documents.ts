/*
 * Adds to Zibs the methods that make them documents or folders, mark them private, and give their
 * status, slug, title and times. Being a document means having the Document powerup, and the
 * folder flag, status, icon and width are kept in slots of that powerup. setIsFolder goes through
 * setIsDocument, which sets or clears the status through setDocumentStatus, and the toggles read
 * the present state before they call the matching setter. Being a folder is partly derived: a
 * child that is a document is enough, without any flag.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import { folderPictures } from "#client/records/document_pictures.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { isArticleKnowledgeBase, isPublishedKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { temporaryForceMakeZibEditable } from "../powerups/registry.ts";
import { richTextToString } from "../rich_text/plain_text.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

interface SetDocumentOptions {
  preventSettingTemporaryForceMakeZibEditable?: boolean;
}

/** Zibs that stand in the list of documents. A folder is a document that lists others. */
export interface Documents {
  isTaggedAsDocument(): boolean;
  setIsDocument(isDocument: boolean, options?: SetDocumentOptions): Promise<void>;
  toggleIsDocument(): Promise<void>;
  /** It became one by itself, and the user left it so. */
  isDocAutoTurnedOnReactive(): boolean;

  /** A folder by the user's choice, or one because documents stand below it. */
  isFolder(): boolean;
  isExplicitFolder(): boolean;
  isNestedDocumentFolder(): boolean;
  /** A folder that stops being one stays a document if it was one before. */
  setIsFolder(isFolder: boolean): Promise<void>;

  /** "Draft", "Finished" or "Pinned". */
  getDocumentStatus(): string | undefined;
  setDocumentStatus(status: string | undefined): Promise<void>;
  toggleDocumentStatus(): Promise<void>;
  setFullWidthDocument(isFullWidth: boolean): Promise<void>;

  setIsPrivate(isPrivate: boolean): Promise<void>;
  togglePrivacy(): Promise<void>;
  /** Everything private below this Zib, itself apart. */
  getNumberOfPrivateChildrenAsync(): Promise<number>;

  /** The title as it stands in addresses. */
  getSlug(): string;
  /** The title as it stands on a shared article. */
  getArticleTitle(): string;
  lastDocUpdatedTime(): number | undefined;
  lastDocCreatedTime(): number | undefined;
  isInArticleKnowledgeBase(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Documents {}
}

const { Document, SuperPrivate, UploadedFile } = BuiltInPowerupCode;
const { BulletIcon, DeprecatedSource, FullWidth, IsFolder, Status } = PowerupSlotCodes.Document;
const { AUTO_TURNED_INTO_DOCUMENT, CREATED_AT, DOC_UPDATED, DONT_AUTO_TURN_INTO_DOC } = ZibFieldKeys;

defineZibMethods<Documents>(
  {
    write: [
      "setIsDocument",
      "toggleIsDocument",
      "setIsFolder",
      "setDocumentStatus",
      "toggleDocumentStatus",
      "setIsPrivate",
      "togglePrivacy",
    ],
  },
  {
    isTaggedAsDocument() {
      return this.hasPowerup(Document);
    },
    // Nothing is written when the state is already the wanted one, so a second call with true
    // keeps a status of "Finished".
    async setIsDocument(isDocument, options = {}) {
      if (isDocument === this.isTaggedAsDocument()) return;
      await this.update({ [DOC_UPDATED]: currentTimeMs() });
      if (isDocument) {
        if (!this.hasPowerup(UploadedFile) && !options.preventSettingTemporaryForceMakeZibEditable) {
          temporaryForceMakeZibEditable.set(this._id, true);
        }
        // No call here adds the powerup by its code: the Status slot is the one thing of Document
        // that this branch writes.
        await this.setDocumentStatus("Draft");
        await this.portalContext(this._id).setIsCollapsed(true);
      } else {
        await this.setPowerupProperty(Document, DeprecatedSource, undefined);
        await this.setDocumentStatus(undefined);
        await this.removePowerupByCode(Document);
        // Kept after the powerup is gone, this makes isDocAutoTurnedOnReactive answer false even
        // where the Zib once became a document by itself.
        await this.update({ [DONT_AUTO_TURN_INTO_DOC]: true });
      }
    },
    toggleIsDocument() {
      return this.setIsDocument(!this.isTaggedAsDocument());
    },
    isDocAutoTurnedOnReactive() {
      dependOnFields(this, AUTO_TURNED_INTO_DOCUMENT, DONT_AUTO_TURN_INTO_DOC);
      return !!this[AUTO_TURNED_INTO_DOCUMENT] && !this[DONT_AUTO_TURN_INTO_DOC];
    },

    isFolder() {
      // An uploaded file is never a folder, even with the flag set or documents below it.
      return !this.hasPowerup(UploadedFile) && (this.isExplicitFolder() || this.isNestedDocumentFolder());
    },
    isExplicitFolder() {
      return this.getPowerupPropertyBoolean(Document, IsFolder);
    },
    isNestedDocumentFolder() {
      return this.anyChildHasPowerup(Document);
    },
    async setIsFolder(isFolder) {
      const wasDocument = this.isTaggedAsDocument();
      await this.setPowerupPropertyAsEnum(Document, IsFolder, isFolder ? "true" : "");
      await this.setIsDocument(isFolder || wasDocument);
      // An icon that is already there is kept. The draw needs a list that isn't empty: with 5
      // pictures, a random 0.99 gives index 4, the last.
      if (isFolder && !this.getPowerupProperty(Document, BulletIcon)) {
        const picture = folderPictures[Math.floor(Math.random() * folderPictures.length)]!;
        await this.setPowerupProperty(Document, BulletIcon, [picture]);
      }
      temporaryForceMakeZibEditable.set(this._id, true);
    },

    getDocumentStatus() {
      return this.getPowerupProperty(Document, Status);
    },
    setDocumentStatus(status) {
      return this.setPowerupPropertyAsEnum(Document, Status, status);
    },
    toggleDocumentStatus() {
      // Whatever isn't "Finished" becomes "Finished", a missing status too, so toggling a pinned
      // document twice leaves it at "Draft".
      return this.setDocumentStatus(this.getDocumentStatus() === "Finished" ? "Draft" : "Finished");
    },
    async setFullWidthDocument(isFullWidth) {
      void recordUsage(Trackables.wideLayout);
      // Turning it off stores the text "false", whereas IsFolder is cleared with an empty text.
      await this.setPowerupPropertyAsEnum(Document, FullWidth, String(isFullWidth));
    },

    setIsPrivate(isPrivate) {
      return isPrivate ? this.addPowerupByCode(SuperPrivate) : this.removePowerupByCode(SuperPrivate);
    },
    togglePrivacy() {
      return this.setIsPrivate(!this.getDirectlyHasPrivatePowerup());
    },
    async getNumberOfPrivateChildrenAsync() {
      const graph = await this.getTinyGraphAsync();
      // Private Zibs are few, what stands below a folder can be everything.
      const privateZibs: ZibObject[] = await graph.getZibTaggedWithPowerupAsync(SuperPrivate);
      // What a private slot holds counts as private too: of the Zibs that refer to the slot, those
      // are taken that name it as the slot they represent.
      const valuesOf = async (slot: ZibObject) =>
        (await slot.referenceZibsAsync()).filter((zib) => zib.getSlotThisRepresentsId() === slot._id);
      const values = await Promise.all(privateZibs.filter((zib) => zib.getIsSlot()).map(valuesOf));
      // With 2 private Zibs, one of them a slot with 3 values, 5 are tested, and those below this
      // Zib are counted.
      const isBelow = await Promise.all([...privateZibs, ...values.flat()].map((zib) => zib.isDescendantOfAsync(this)));
      return isBelow.filter(Boolean).length;
    },

    getSlug() {
      const words = this.getKeyAsString().trim();
      // Characters other than ASCII letters, digits and whitespace go first, then each whitespace
      // character becomes a hyphen: "C++ & Rust" gives "C--Rust". A title in another script can
      // come out empty.
      return words.replace(/[^a-zA-Z0-9\s]/g, "").replace(/\s/g, "-");
    },
    getArticleTitle() {
      return richTextToString(this.getText(), { knowledgeBaseId: this.owner, excludeImages: true }).replaceAll(";", "");
    },
    lastDocUpdatedTime() {
      // A missing or zero time passes on to the next, down to the time of creation, which may be
      // undefined.
      return this[DOC_UPDATED] || this[U_LAST_UPDATE_TIME] || this.lastDocCreatedTime();
    },
    lastDocCreatedTime() {
      return this[CREATED_AT] ?? undefined;
    },
    isInArticleKnowledgeBase() {
      return isArticleKnowledgeBase(this.owner) || isPublishedKnowledgeBase(this.owner);
    },
  },
);
