/*
 * Leads somebody with a problem through a few choices to a message for support. A step says which
 * screen shows; each path ends by setting a report, and from then on the report form takes the
 * place of the steps. The path for missing images is the longest: it checks the connection, offers
 * to attach an exported document, and asks when the images were added. What it learns on the way
 * is kept in the state of the outer component, since each step's own component is gone once the
 * next one shows.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { confirmNoPrivateChildren } from "#client/editor/note_views/shared_notes.ts";
import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { getOrCreateDatabaseForOwner } from "#client/storage/documents/database.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { NO_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_forms.ts";
import { serverSync } from "#client/storage/needs.ts";
import { syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, ChevronRightIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { Env } from "#libs/shared/env.ts";
import { MissingNotesGuide } from "./missing_notes.tsx";
import { supportSources } from "./needs.ts";
import { imageSyncingText, type Response, supportMessageText, uploadTimes } from "./support_message.ts";
import { type Attachment, type SupportReport, SupportReportForm } from "./support_report.tsx";

/**
 * The steps only lead forward: from "kind" to "missing_notes" or "checks", and from "checks" to
 * the collecting step, with or without the export between them.
 */
type Step = "kind" | "missing_notes" | "checks" | "missing_images_export" | "missing_images_collecting";

const device = () => `${navigator.platform}, Kessaro ${AppVersion}${Env.mobile.isPhoneOrTablet ? ", touch" : ""}`;

/** Asks what the trouble is, does what helps with it, and ends in a message that says all that. */
export function MessageSupport({ onClose }: { onClose(): void }): ReactElement {
  const [step, setStep] = useState<Step>("kind");
  const [responses, setResponses] = useState<readonly Response[]>([]);
  const [attachments, setAttachments] = useState<readonly Attachment[]>([]);
  // Says that a sync was asked for here, not that it succeeded.
  const [hasForcedSync, setHasForcedSync] = useState(false);
  const [report, setReport] = useState<SupportReport>();
  const hasConnection = useReactive(() => isBackendInReach(), [], "isBackendInReach");
  const isOut = useReactive(() => isSignedOut(), [], "isSignedOut");

  // This return stands below the hooks, because React needs the same hooks in the same order at
  // each render. Going back clears only the report, so the user finds the step they came from,
  // with responses and attachments as they were.
  if (report) return <SupportReportForm report={report} onSent={onClose} onBack={() => setReport(undefined)} />;
  // For the choices that need no further steps. The answer is fixed English text and becomes both
  // the topic and the response, while the labels of the buttons are translated. Only a "problem"
  // lists debug info among its attachments; a "question" lists none.
  const write = (kind: SupportReport["kind"], answer: string) =>
    setReport({
      kind,
      topic: answer,
      attachments: kind === "problem" ? [{ label: translate("Debug info") }] : [],
      // A function, so the text is put together when it is called and not yet at the click.
      prepare: () =>
        supportMessageText({
          responses: [{ question: "Kind of problem", answer }],
          facts: [{ question: "Device", answer: device() }],
        }),
    });
  switch (step) {
    case "kind":
      return (
        <Choices question={translate("What can we help you with?")}>
          <Choice onClick={() => setStep("checks")}>{translate("Images are missing on another device")}</Choice>
          <Choice onClick={() => setStep("missing_notes")}>{translate("I can't find notes that I wrote")}</Choice>
          <Choice onClick={() => write("problem", "Notes differ between devices")}>
            {translate("Notes differ between my devices")}
          </Choice>
          <Choice onClick={() => write("problem", "Something does not work")}>
            {translate("Something doesn't work as it should")}
          </Choice>
          <Choice onClick={() => write("question", "Question")}>{translate("I have a question")}</Choice>
        </Choices>
      );
    case "missing_notes":
      return (
        <MissingNotesGuide
          onWrite={(text) =>
            setReport({ kind: "question", topic: "Missing notes", attachments: [], prepare: () => text })
          }
        />
      );
    // Both values the later message needs from this step, the state of the connection and whether
    // a sync was forced, live in the parent and outlast the step.
    case "checks":
      return (
        <ConnectionChecks
          hasConnection={hasConnection}
          onSynced={() => setHasForcedSync(true)}
          // Nobody takes the document of somebody who is signed out.
          onNext={() => setStep(isOut ? "missing_images_collecting" : "missing_images_export")}
        />
      );
    case "missing_images_export":
      return (
        <DocumentExport
          onSkipped={() => setStep("missing_images_collecting")}
          onExported={(url) => {
            // Set and not appended, which is enough because this step is passed once at most.
            // Whoever skips it leaves both lists empty, so the message then holds no response
            // about an export.
            setAttachments([{ label: translate("Exported document"), url }]);
            setResponses([{ question: "Doc export", answer: "Yes" }]);
            setStep("missing_images_collecting");
          }}
        />
      );
    // The last question. A click on a time adds the sync details to what is attached already: with
    // an exported document that makes two attachments, without one it is a single one.
    case "missing_images_collecting":
      return (
        <Choices question={translate("When did you add the images?")}>
          {Object.entries(uploadTimes).map(([time, text]) => (
            <Choice
              key={time}
              onClick={() =>
                setReport({
                  kind: "question",
                  topic: "Missing images",
                  attachments: [...attachments, { label: translate("Sync and upload details") }],
                  // Uses the values of the render in which the time was clicked. The key of the
                  // entry goes into the message, not its translated text; Object.entries types
                  // keys as plain strings, hence the cast.
                  prepare: () =>
                    imageSyncingText({
                      responses,
                      uploadTime: time as keyof typeof uploadTimes,
                      hasConnection,
                      hasForcedSync,
                      device: device(),
                    }),
                })
              }
            >
              {translate(text)}
            </Choice>
          ))}
        </Choices>
      );
  }
}

function Choices({ question, children }: { question: string; children: ReactNode }): ReactElement {
  return (
    <div className="flex flex-col gap-2">
      <h3 className="mb-1 font-semibold">{question}</h3>
      {children}
    </div>
  );
}

function Choice({ onClick, children }: { onClick(): void; children: ReactNode }): ReactElement {
  return (
    <button
      type="button"
      className="flex items-center justify-between gap-3 rounded-md border px-4 py-3 text-start text-ui hover:zq-clr-background-secondary"
      onClick={onClick}
    >
      {children}
      <ChevronRightIcon size={16} className="shrink-0 zq-clr-content-tertiary rtl:-scale-x-100" />
    </button>
  );
}

interface ConnectionChecksProps {
  hasConnection: boolean;
  /**
   * Called when the sync begins, before its outcome is known.
   */
  onSynced(): void;
  onNext(): void;
}

/** Often that is all it takes. */
function ConnectionChecks({ hasConnection, onSynced, onNext }: ConnectionChecksProps): ReactElement {
  const { isLoading, run } = useAsyncAction(async () => {
    // Comes first, so the message can mention the sync even if it fails or the user goes on before
    // it ends.
    onSynced();
    // This only sets the sync going. The wait below is for the database of the current knowledge
    // base alone.
    serverSync().syncAllOnFocusOrReFocusOrReconnect("support");
    const answer = await getOrCreateDatabaseForOwner(currentKnowledgeBaseId()).waitForSync("support");
    // The order of these cases matters. Trouble outranks "done" and "late": a late sync with
    // trouble shows the error, not the promise that it goes on by itself. "only here" is kept out
    // of that test, so notes that are not synced at all get their own explanation in the last
    // case.
    if (answer !== "only here" && syncStatusOf()?.trouble) toast.error(translate("The notes could not be synced."));
    else if (answer === "done") toast.success(translate("All notes are synced."));
    else if (answer === "late") toast.info(translate("The notes are still being synced. That goes on by itself."));
    else toast.info(translate("These notes are only on this computer. Nothing of them is synced."));
  });
  const Sign = hasConnection ? CheckIcon : CloseIcon;
  return (
    <Choices question={translate("Let's check the connection first")}>
      <p className="flex items-center gap-2 text-ui">
        <Sign size={16} className={hasConnection ? "text-(--success)" : "text-(--danger)"} />
        {hasConnection ? translate("Kessaro reaches its server.") : translate("Kessaro does not reach its server.")}
      </p>
      <p className="text-ui zq-clr-content-secondary">
        {translate("Images come with the notes. Sync on the device that has them, then look again here.")}
      </p>
      <div className="mt-2 flex justify-between">
        <Button isLoading={isLoading} disabled={!hasConnection} onClick={() => void run()}>
          {translate("Sync now")}
        </Button>
        <Button kind="primary" onClick={onNext}>
          {translate("They are still missing")}
        </Button>
      </div>
    </Choices>
  );
}

/** Support sees best in the document itself what became of its images. */
function DocumentExport({ onExported, onSkipped }: { onExported(url: string): void; onSkipped(): void }): ReactElement {
  const [documentId, setDocumentId] = useState<string>();
  // Empty until a document is chosen and found, and the button then shows its search prompt
  // instead. With documentId among the dependencies, a new choice is looked up afresh.
  const name = useReactive(
    () => documentId && getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(documentId)?.getKeyAsString(),
    [documentId],
    "supportDocument",
  );
  const choose = async (anchor: DOMRect) => {
    // Without a knowledge base there is nothing to search in, so the picker is not opened.
    if (currentKnowledgeBaseId() === NO_KNOWLEDGE_BASE) {
      toast.error(translate("Unable to open document picker."));
      return;
    }
    const chosen = await askForNote(translate("Search for a document"), anchor, {
      filterFn: ({ IS_DOCUMENT }) => IS_DOCUMENT,
    });
    // An empty answer from the picker leaves the earlier choice standing.
    if (chosen) setDocumentId(chosen);
  };
  // Runs through confirming, exporting and uploading. Only when the upload has given a URL does
  // the parent hear of it and go on; after any other end the user stays at this step and can try
  // again, choose another document or go on without one.
  const { isLoading, run } = useAsyncAction(async () => {
    if (!documentId) return void toast.error(translate("Select a document to export."));
    // Read once before the first wait, so the lookup, the export and the upload all mean the same
    // knowledge base, even if another one becomes current meanwhile.
    const owner = currentKnowledgeBaseId();
    const document = await getZibCollection(owner).findOneAsync(documentId);
    // Asked before anything is exported. A refusal ends the action quietly, as the user knows why.
    if (document && !(await confirmNoPrivateChildren(document))) return;
    // exportDocument is optional. When nobody has provided it, the whole chain gives undefined,
    // the catch included. A failed export is logged and gives undefined as well, so both end in
    // the same message below.
    const file = await supportSources()
      .exportDocument?.(documentId, owner)
      .catch((error) => console.warn("A document could not be exported for support", error));
    if (!file) return void toast.error(translate("Unable to export document."));
    try {
      onExported(await uploadFile(UploadRoute.Upload, file, { fileName: file.name, knowledgeBaseId: owner }));
    } catch {
      toast.error(translate("Unable to upload document export."));
    }
  });
  return (
    <Choices question={translate("Which document lacks images?")}>
      <p className="text-ui zq-clr-content-secondary">
        {translate(
          "With a copy of it, support can see where its images have gone. The copy holds the text of the document.",
        )}
      </p>
      <Button
        className="self-start"
        onClick={({ currentTarget }) => void choose(currentTarget.getBoundingClientRect())}
      >
        {name || translate("Search for a document")}
      </Button>
      <div className="mt-2 flex justify-between">
        <Button kind="quiet" onClick={onSkipped}>
          {translate("Go on without it")}
        </Button>
        <Button kind="primary" isLoading={isLoading} onClick={() => void run()}>
          {translate("Attach a copy")}
        </Button>
      </div>
    </Choices>
  );
}
