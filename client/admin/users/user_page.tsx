/*
 * Looks up one account and lays out what is known of it, with the actions that staff may take.
 * `UserPage` holds the typed text and the submitted query; `UserRecord` turns a query into a
 * loaded user and also serves the support inbox. The sections below it get that user, and the
 * account actions get `reload` too, which fetches the record again. Rights decide whether setting
 * a value, pinning a version and scheduling deletion are offered.
 */
import { type FormEvent, type ReactElement, useRef, useState } from "react";
import { camelCaseToTitle } from "#client/search/search_words.ts";
import { hasRight } from "#client/settings/account/accounts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AdminSection, AdminSectionButton, Loaded } from "../cells/admin_sections.tsx";
import { formatRelativeDayTime } from "../cells/relative_day_time.ts";
import { adminPost, listOf, useAdminLoadOnOpen } from "../requests.ts";
import type { AdminScreenProps } from "../screens.ts";
import {
  changeToRecoveryEmail,
  pinLatestProductionVersion,
  scheduleDeletion,
  toggleMcatEmails,
} from "./account_actions.ts";
import { AdminDetailCard, AdminDetailRow, ResolutionRow } from "./detail_cards.tsx";
import { Figures, UserDetailSections } from "./details.tsx";
import { DeviceList } from "./devices.tsx";
import { SetSyncedUserDataForm } from "./set_user_data.tsx";
import type { DetailSection, LookedUpUser, RolloutVersions, UserDetails } from "./user_record.ts";

/** Finds an account by its id or e-mail address, and shows what is known of it. */
export function UserPage({ userId = "" }: AdminScreenProps): ReactElement {
  const [typed, setTyped] = useState(userId);
  // `time` counts the submissions and is the key of the record. Asking for the same user twice
  // takes it from 1 to 2, which mounts a new `UserRecord` and loads afresh; with the query as key
  // nothing would happen. Without a `userId` the query is empty, and no record shows until the
  // first submission.
  const [asked, setAsked] = useState({ query: userId, time: 0 });
  const lookUp = (event: FormEvent) => {
    event.preventDefault();
    // Blank input is ignored and leaves the present record standing.
    if (typed.trim()) setAsked({ query: typed.trim(), time: asked.time + 1 });
  };
  return (
    <>
      <form className="flex items-end gap-2" onSubmit={lookUp}>
        <TextField label="User id or email" className="w-80" value={typed} onChange={setTyped} autoFocus />
        <Button type="submit" kind="primary">
          Look up
        </Button>
      </form>
      {asked.query && <UserRecord key={asked.time} query={asked.query} />}
    </>
  );
}

export function UserRecord({ query }: { query: string }): ReactElement {
  // Lives as long as this component, so a new query must come with a new key, as both callers give
  // it. Otherwise the id found before would be asked for again.
  const foundId = useRef<string>(undefined);
  const looking = useAdminLoadOnOpen(async () => {
    // What was done to the account may have given it another address. The old one must not lead to somebody else.
    const user = await adminPost<LookedUpUser | null>("/admin/lookup_user", { query: foundId.current ?? query });
    // The answer may be `null`. Throwing makes the load fail, so `User` is not rendered without an
    // id. It also comes before the id is kept, so a failed look-up leaves an earlier one in use.
    if (typeof user?._id !== "string") throw new Error("There is no such user.");
    foundId.current = user._id;
    return user;
  });
  return <Loaded from={looking}>{(user) => <User user={user} reload={looking.load} />}</Loaded>;
}

interface UserProps {
  user: LookedUpUser;
  reload(): Promise<void>;
}

function User({ user, reload }: UserProps): ReactElement {
  const { _id, email, recoveryEmail, createdAt, deviceTracker, rolloutVersions } = user;
  const mayChangeSettings = useReactive(() => hasRight("ADMIN_SET_SYNCED_USER_DATA"), [], "UserPage");
  return (
    <>
      <div className="grid gap-4 @3xl:grid-cols-2">
        <AdminDetailCard title="Account">
          <AdminDetailRow label="E-mail" value={email ?? "—"} />
          <AdminDetailRow label="Recovery email" technicalName="recoveryEmail" value={recoveryEmail || "—"} />
          <AdminDetailRow label="User id" technicalName="_id" value={_id} />
          <AdminDetailRow
            label="Signed up"
            technicalName="createdAt"
            value={createdAt ? formatRelativeDayTime(createdAt) : "—"}
          />
        </AdminDetailCard>
        <KnowledgeBases user={user} />
        <Versions key={JSON.stringify(rolloutVersions)} user={user} />
        <section aria-label="Devices" className="rounded-md border p-4 text-ui">
          <h3 className="mb-2 font-semibold">Devices</h3>
          <DeviceList info={deviceTracker ?? {}} />
        </section>
      </div>
      <AdminSection title="Details">
        <UserDetailSections userId={_id} />
      </AdminSection>
      {mayChangeSettings && (
        <AdminSection title="Set a setting">
          <SetSyncedUserDataForm targetUserId={_id} />
        </AdminSection>
      )}
      <AccountActions user={user} reload={reload} />
    </>
  );
}

function KnowledgeBases({ user: { _id, knowledgeBases } }: Pick<UserProps, "user">): ReactElement {
  // One knowledge base at a time. The figures are keyed by its id, so choosing another mounts them
  // anew and starts another request.
  const [selectedId, setSelectedId] = useState<string>();
  return (
    <AdminDetailCard title="Knowledge bases">
      {listOf<{ _id: string; name?: string }>(knowledgeBases).map((each) => (
        <AdminDetailRow
          key={each._id}
          label={each.name ?? "Unnamed"}
          value={
            <span className="inline-flex items-center gap-2">
              {each._id}
              <Button size="small" aria-pressed={each._id === selectedId} onClick={() => setSelectedId(each._id)}>
                Figures
              </Button>
            </span>
          }
        />
      ))}
      {selectedId && <KnowledgeBaseFigures key={selectedId} userId={_id} knowledgeBaseId={selectedId} />}
    </AdminDetailCard>
  );
}

function KnowledgeBaseFigures({ userId, knowledgeBaseId }: { userId: string; knowledgeBaseId: string }): ReactElement {
  // For an id of `kb1` the section is `knowledgeBase:kb1`, the form under which `UserDetails`
  // describes the answer.
  const section: DetailSection = `knowledgeBase:${knowledgeBaseId}`;
  const loading = useAdminLoadOnOpen(() =>
    adminPost<UserDetails[typeof section]>("/admin/lookup_user_detail", { userId, section }),
  );
  return <Loaded from={loading}>{(answer) => <Figures figures={answer?.figures} />}</Loaded>;
}

function Versions({ user }: { user: LookedUpUser }): ReactElement {
  // Read from `user` at mounting only. `User` keys this card by the versions as JSON, so a reload
  // that brings different ones starts it again with them. Pinning changes this state directly,
  // without a reload, and keeps the versions shown when no new ones come back.
  const [versions, setVersions] = useState<RolloutVersions>(user.rolloutVersions ?? {});
  const mayPin = useReactive(() => hasRight("ADMIN_OTA_EDIT"), [], "Versions");
  return (
    <AdminDetailCard title="Versions" technicalName="rolloutVersions">
      {Object.entries(versions).map(([name, value]) => {
        // Marks the one entry that is in effect. Among the others a truthy value is neutral and
        // the rest are off. Strings show as they are, `null` and `undefined` read "none", and an
        // object is written out as JSON.
        const isInEffect = name === "effectiveProductionVersion";
        return (
          <ResolutionRow
            key={name}
            name={isInEffect ? "Production target" : camelCaseToTitle(name)}
            tooltip={name}
            value={typeof value === "string" ? value : value == null ? "none" : JSON.stringify(value)}
            tag={isInEffect ? "In effect" : undefined}
            state={isInEffect ? "winner" : value ? "neutral" : "off"}
          />
        );
      })}
      {mayPin && (
        <div className="mt-2">
          <AdminSectionButton
            text="Pin the latest production version"
            action={async () => setVersions((await pinLatestProductionVersion(user)) ?? versions)}
          />
        </div>
      )}
    </AdminDetailCard>
  );
}

function AccountActions({ user, reload }: Pick<UserProps, "user" | "reload">): ReactElement {
  // Each action gets `reload`, which asks by the id found first and so does not depend on the
  // e-mail address staying the same.
  const mayDelete = useReactive(() => hasRight("ADMIN_DELETE_ACCOUNT"), [], "AccountActions");
  return (
    <AdminSection title="Change the account">
      <div className="flex flex-wrap gap-2">
        <AdminSectionButton text="Toggle MCAT e-mails" action={() => toggleMcatEmails(user, reload)} />
        <AdminSectionButton text="Change to recovery email" action={() => changeToRecoveryEmail(user, reload)} />
        {mayDelete && (
          <AdminSectionButton kind="danger" text="Schedule deletion" action={() => scheduleDeletion(user, reload)} />
        )}
      </div>
    </AdminSection>
  );
}
