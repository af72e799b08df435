/*
 * Shows the settings popup of one knowledge base and carries out what the user chooses there. The
 * popup reads its record reactively from the known list, and fetches members only for a
 * synchronised one; kind and own role decide whether leaving and deleting are offered. Renaming by
 * the form and changing the picture share one function. The three endings each ask their questions
 * in turn, and a refusal at one of them stops the action before anything is changed.
 */
import { type FormEvent, type ReactElement, type ReactNode, useEffect, useState } from "react";
import { settleSharingIn } from "#client/community/sharing/unsharing_question.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { sendToHost } from "#client/runtime/window/desktop_host.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { isUnauthorizedError } from "#client/storage/backend/failed_response.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { getListedFolder } from "#client/storage/ids/knowledge_base_folder.ts";
import { KnowledgeBaseKind, type KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { Avatar } from "#client/ui/controls/avatar.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { SettingGroup, SettingRow } from "#client/ui/controls/setting_row.tsx";
import { FieldLabel, TextField } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SmilePlusIcon } from "#client/ui/icons/icons.ts";
import { LazyEmojiPicker } from "#client/ui/pickers/lazy_pickers.tsx";
import { askForWord, confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { showContactSupportToast } from "#client/ui/popups/contact_support.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { messageOf } from "#client/window/errors/error_kinds.ts";
import { knownKnowledgeBases } from "#client/window/open_knowledge_base.ts";
import { checkPassword, confirmByWord } from "../account/passwords.ts";
import {
  deleteAllZib,
  deleteLocalKnowledgeBase,
  deleteSyncedKnowledgeBase,
  getMembers,
  type KnowledgeBaseLook,
  type KnowledgeBaseMembers,
  leaveKnowledgeBase,
  renameLocalKnowledgeBase,
  renameSyncedKnowledgeBase,
} from "./knowledge_base_changes.ts";

/**
 * The record is only a starting point: the popup looks up the current one by its id.
 */
export function openKnowledgeBaseSettings(knowledgebase: KnowledgeBaseRecord): void {
  setPopupContent(<KnowledgeBaseSettings knowledgebase={knowledgebase} />, {
    title: translate("Knowledge base"),
    size: "md",
  });
}

/** Name, place, members and end of one knowledge base, which need not be the one that the window shows. */
function KnowledgeBaseSettings({ knowledgebase }: { knowledgebase: KnowledgeBaseRecord }): ReactElement {
  const { _id } = knowledgebase;
  const record = useReactive(
    () => {
      // After a rename the list has a newer record than the one passed in. The passed one serves
      // when the list has none with this id, as after a deletion while the popup is still open.
      const found = knownKnowledgeBases().find((known) => known._id === _id) ?? knowledgebase;
      // As in the sidebar: that of an account may have none.
      return { ...found, name: found.name || translate("My notes") };
    },
    [knowledgebase],
    "KnowledgeBaseSettings",
  );
  const isLocal = record.type === KnowledgeBaseKind.LOCAL_ONLY;
  // Only the first value comes from the record. Afterwards the field keeps what the user types,
  // and the Rename button appears while the two differ.
  const [name, setName] = useState(record.name);
  // Undefined for a local knowledge base, and for a synchronised one until the server has
  // answered. Until then, neither leaving nor deleting a synchronised one is offered, as both
  // depend on the own role.
  const members = useMembers(record);
  // Name and emoji are saved together, so the current emoji goes along with a new name.
  const { isLoading: isRenaming, run: rename } = useAsyncAction(() => renameTo(record, { name, emoji: record.emoji }));
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    // Enter submits the form even when the button is not shown, so an unchanged name is caught
    // here.
    if (name !== record.name) void rename();
  };
  return (
    <div className="flex flex-col gap-6 pt-2">
      <div className="flex gap-5 max-sm:flex-col">
        <Picture record={record} />
        <div className="flex min-w-0 flex-1 flex-col gap-4">
          <form onSubmit={onSubmit}>
            <TextField
              autoFocus
              label={translate("Name")}
              value={name}
              onChange={setName}
              onFocus={({ target }) => target.select()}
              endContent={
                name !== record.name && (
                  <Button kind="primary" size="small" type="submit" className="-mr-2" isLoading={isRenaming}>
                    {translate("Rename")}
                  </Button>
                )
              }
            />
          </form>
          {isLocal && <Folder path={getListedFolder(record)} />}
        </div>
      </div>
      {members && <Members {...members} />}
      <SettingGroup>
        <EndRow
          title={translate("Delete all notes")}
          hint={translate("They go to the trash.")}
          button={translate("Delete…")}
          run={() => deleteAllNotes(record)}
        />
        {members && members.ownRole !== "admin" && (
          <EndRow
            title={translate("Leave this knowledge base")}
            hint={translate("The other members keep it.")}
            button={translate("Leave…")}
            run={() => leave(record, name)}
          />
        )}
        {(isLocal || members?.ownRole === "admin") && (
          <EndRow
            title={translate("Delete this knowledge base")}
            hint={translate("With its notes and flashcards.")}
            button={translate("Delete…")}
            run={() => deleteKnowledgeBase(record, name)}
          />
        )}
      </SettingGroup>
    </div>
  );
}

function Picture({ record }: { record: KnowledgeBaseRecord }): ReactElement {
  const { emoji, name = "" } = record;
  return (
    <span className="relative size-14 shrink-0">
      <Avatar name={name} emoji={emoji} size={56} />
      <span className="absolute -right-2 -bottom-2 rounded-full zq-clr-background-elevated ring-(--border-strong) ring-1">
        <PopupWithTrigger
          aria-label={translate("Choose an emoji")}
          renderContent={({ close }) => (
            <LazyEmojiPicker
              onSelectEmoji={({ native }) => {
                close();
                // The name goes along unchanged. For a knowledge base without one it is the “My
                // notes” filled in above, so the check for an empty name does not stop a new
                // picture.
                void renameTo(record, { name, emoji: native }, translate("Picture changed."));
              }}
            />
          )}
        >
          <IconButton icon={SmilePlusIcon} size="small" label={translate("Choose an emoji")} className="rounded-full" />
        </PopupWithTrigger>
      </span>
    </span>
  );
}

function Folder({ path }: { path: string }): ReactElement {
  return (
    <div className="flex flex-col gap-1.5">
      <FieldLabel>{translate("Folder")}</FieldLabel>
      <div className="flex min-h-8 items-center gap-2 rounded-sm border zq-clr-border-strong pr-0.5 pl-2.5 text-ui">
        <span className="min-w-0 flex-1 select-text break-all py-1.5 zq-clr-content-secondary">{path}</span>
        <Button kind="quiet" size="small" onClick={() => sendToHost("revealItemInFolder", path)}>
          {translate("Show in folder")}
        </Button>
      </div>
    </div>
  );
}

/**
 * The promise of run covers the questions to the user as well as the work after them.
 */
interface EndRowProps {
  title: string;
  hint: string;
  button: string;
  run(): Promise<void>;
}

function EndRow({ title, hint, button, run }: EndRowProps): ReactElement {
  // The button shows that it is loading until run has settled, which includes the time in which a
  // question is open.
  const action = useAsyncAction(run);
  return (
    <SettingRow
      title={title}
      hint={hint}
      control={(titleId) => (
        <Button
          className="zq-clr-content-danger!"
          isLoading={action.isLoading}
          aria-describedby={titleId}
          onClick={action.run}
        >
          {button}
        </Button>
      )}
    />
  );
}

/**
 * Adds the role of the signed-in user, on which the choice between leaving and deleting depends.
 */
interface OwnMembership extends KnowledgeBaseMembers {
  ownRole: string;
}

/** Only a synchronised one has any. The user comes first. */
function useMembers({ _id, type }: KnowledgeBaseRecord): OwnMembership | undefined {
  const [members, setMembers] = useState<OwnMembership>();
  useEffect(() => {
    // A local knowledge base has no members to fetch, so the server is not asked and the result
    // stays undefined.
    if (type !== KnowledgeBaseKind.SYNCED) return;
    // Failed requests and the error thrown below both end here. The members then stay undefined,
    // and the popup goes on without their list.
    const tellOfFailure = (error: any) => {
      console.error(`${error?.statusCode} - ${messageOf(error)}`);
      showContactSupportToast(
        translate("We can't find your settings right now. Please contact support or try again later."),
      );
    };
    getMembers(_id)
      .then(({ users, invitedEmails }) => {
        // Without an entry of the user there is no own role to go by, so the answer counts as a
        // failure.
        const own = users.find(({ userId }) => userId === Accounts.userId());
        if (!own) throw new Error("The user is no member");
        // The server may leave the name out. For the user, the name of the sign-in can fill in;
        // other members are then shown by their id.
        const ownName = own.name ?? SignInStore.get()?.user.displayName;
        const others = users.filter((user) => user !== own);
        // If the user is third of A, B and C, the list becomes C, A, B.
        setMembers({ users: [{ ...own, name: ownName }, ...others], invitedEmails, ownRole: own.role });
      })
      .catch(tellOfFailure);
  }, [_id, type]);
  return members;
}

function Members({ users, invitedEmails }: KnowledgeBaseMembers): ReactElement {
  // One layout serves members and invited people. Keys are user ids for the former and addresses
  // for the latter, who have no user id in this list.
  const row = (key: string, name: ReactNode, role: string) => (
    <div key={key} className="flex items-center gap-2.5 border-t px-4 py-2 text-ui first:border-t-0">
      <Avatar name={String(name)} size={20} />
      <span className="min-w-0 flex-1 truncate">{name}</span>
      <span className="text-sm zq-clr-content-tertiary">{role}</span>
    </div>
  );
  // Every role other than admin is shown as “Can edit”.
  const roleName = (role: string) => (role === "admin" ? translate("Owner") : translate("Can edit"));
  return (
    <SettingGroup title={translate("Members")}>
      {users.map(({ name, role, userId }) => row(userId, name ?? userId, roleName(role)))}
      {invitedEmails.map((email) => row(email, email, translate("Invited")))}
    </SettingGroup>
  );
}

async function renameTo(
  { _id, type }: KnowledgeBaseRecord,
  look: KnowledgeBaseLook,
  done = translate("Knowledge base renamed."),
): Promise<void> {
  // Checked before either way of saving, so an empty name reaches neither the list nor the server.
  // The fixed id goes with this message however often it is shown.
  if (!look.name) {
    const text = translate("Please enter a name for this Knowledge Base. It cannot be empty.");
    toast.error(text, { id: "empty-kb-name-error" });
    return;
  }
  const isLocal = type === KnowledgeBaseKind.LOCAL_ONLY;
  try {
    // A failure of either way ends in the message below and the promise still resolves, so callers
    // can start this with void and need no handler of their own.
    await (isLocal ? renameLocalKnowledgeBase(_id, look) : renameSyncedKnowledgeBase(_id, look));
    toast.success(done);
  } catch (error) {
    toast.error(translate("The knowledge base could not be renamed: {{reason}}", { reason: messageOf(error) }));
  }
}

/**
 * Makes “ My Notes ” and “my notes” equal, so capitals and outer spaces do not matter in a
 * confirmation.
 */
const comparable = (text: string) => text.trim().toLowerCase();

/**
 * Asks in this order: a plain confirmation, the password where there is one, the typed word, and
 * what to do about sharing. Only then does the deletion start.
 */
async function deleteKnowledgeBase(record: KnowledgeBaseRecord, name: string): Promise<void> {
  const isLocal = record.type === KnowledgeBaseKind.LOCAL_ONLY;
  const undoneWarning = isLocal ? translate("This CANNOT be undone.") : "";
  const question = translate("Are you sure you want to delete this Knowledge Base? {{undoneWarning}}", {
    undoneWarning,
  });
  // The question ends in a space when the warning is empty, hence the trim.
  if (!(await confirmUser(question.trim(), { acceptButtonLabel: translate("Continue") }))) return;
  // Only accounts that sign in by email have a password to check, and a local knowledge base does
  // not depend on an account.
  if (SignInStore.get()?.user.providers?.includes("email") && !isLocal) {
    if (!(await checkPassword())) return;
  }
  // A name that is empty or only spaces becomes an empty text, so the word to type is then
  // “delete”.
  const confirmText = comparable(name) || "delete";
  const prompt = translate('Please type "{{confirmText}}" to delete this Knowledge Base.', { confirmText });
  const typed = await askForWord(prompt, { buttonKind: "danger", acceptButtonLabel: translate("Delete") });
  // Undefined means that the question was dismissed, which needs no message. An empty answer goes
  // on to the comparison and is reported as a mismatch.
  if (typed === undefined) return;
  if (comparable(typed) !== confirmText) return tellOfMismatch(typed, confirmText);
  // Nobody would find the way to end it afterwards.
  if (!(await settleSharingIn(record._id))) return;
  await endWith(() => (isLocal ? deleteLocalKnowledgeBase(record) : deleteSyncedKnowledgeBase(record._id)));
}

async function leave(record: KnowledgeBaseRecord, name: string): Promise<void> {
  const question = translate("Are you sure you want to leave this Knowledge Base?");
  if (!(await confirmUser(question, { acceptButtonLabel: translate("Continue") }))) return;
  const confirmText = comparable(name) || "leave";
  const prompt = translate('Please type "{{confirmText}}" to leave this Knowledge Base.', { confirmText });
  const typed = await askForWord(prompt, { buttonKind: "danger", acceptButtonLabel: translate("Leave") });
  // Here an empty answer ends the matter silently, just as dismissing the question does.
  if (!typed) return;
  if (typed.toLowerCase() !== confirmText) return tellOfMismatch(typed, confirmText);
  // Comes before leaving, as in a deletion, and a false answer keeps the membership as it is.
  if (!(await settleSharingIn(record._id))) return;
  await endWith(() => leaveKnowledgeBase(record._id));
}

function tellOfMismatch(userInput: string, confirmText: string): void {
  toast.error(translate('Canceled - "{{userInput}}" doesn\'t match {{confirmText}}', { userInput, confirmText }));
}

/**
 * Closes the popup only after success. On failure it stays open with the message, so the user can
 * try again, and the error is also reported.
 */
async function endWith(run: () => Promise<void>): Promise<void> {
  try {
    await run();
    await closePopup();
  } catch (error) {
    captureException(error);
    toast.error(translate("It did not work: {{reason}}", { reason: messageOf(error) }));
  }
}

/** Who has no password types a word in its place, as for notes that are only on this computer. */
async function deleteAllNotes({ _id, name = "", type }: KnowledgeBaseRecord): Promise<void> {
  const question = translate("Are you sure you want to delete all notes of “{{name}}”?", { name });
  const hint = translate("They go to its trash, from which you can restore them.");
  if (!(await confirmUser(question, { hint, acceptButtonLabel: translate("Continue") }))) return;
  try {
    // Being signed in by email is not enough: for a local knowledge base this is false, and the
    // user types the word “delete” instead.
    const hasPassword = type !== KnowledgeBaseKind.LOCAL_ONLY && SignInStore.get()?.user.providers?.includes("email");
    if (!(hasPassword ? await checkPassword() : await confirmByWord("delete", translate("Delete")))) return;
    // Sharing is settled before the notes go to the trash, and a false answer leaves them where
    // they are.
    if (!(await settleSharingIn(_id))) return;
    // Takes the id, since the popup may belong to a knowledge base other than the one in the
    // window. The success message waits until this is done.
    await deleteAllZib(_id);
    toast.success(translate("All notes of “{{name}}” are in its trash.", { name }));
  } catch (error) {
    // An unauthorized answer from any step above is told as an invalid password and not reported
    // as an error. Other failures are reported and lead the user to support.
    if (isUnauthorizedError(error)) {
      toast.error(translate("Invalid password."), { id: "settings-invalid-password" });
      return;
    }
    captureException(error);
    showContactSupportToast(translate("Something went wrong. Please try again later or contact support."));
  }
}
