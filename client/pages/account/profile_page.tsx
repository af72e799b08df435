/*
 * Shows a person's public profile and lets its owner change the name in place. The profile is
 * fetched first and the articles after it, because their request needs the user id from the first
 * answer; both arrive as one state. The signed-in user is read reactively beside that state, so a
 * saved name travels through SignInStore to the heading without the profile being loaded again.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { z } from "zod";
import { fetchPublicArticlesOf, titleOf } from "#client/community/requests/article_requests.ts";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi, idInPath } from "#client/storage/backend/backend_request.ts";
import { type SignedInUser, SignInStore } from "#client/storage/backend/sign_in.ts";
import { Avatar } from "#client/ui/controls/avatar.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction, useAsyncWithLoader } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { router } from "#client/window/routes/page_router.ts";
import { failureText } from "./failure_text.ts";
import { nameFrom, nameProblem } from "./person_names.ts";
import { signInAnswer } from "./session.ts";

/**
 * Only the user id is required. A name or avatar of an unexpected type becomes undefined instead
 * of failing the whole profile.
 */
const profileAnswer = z.object({
  userId: z.string(),
  displayName: z.string().optional().catch(undefined),
  avatar: z.string().optional().catch(undefined),
});

/**
 * If either call rejects, the whole load does, and the page shows its error state instead of a
 * profile with half its content.
 */
async function loadProfile(username: string) {
  const path = `/api/platform/public/profiles/${idInPath(username)}`;
  const profile = await callServerApi(path, { schema: profileAnswer });
  return { ...profile, articles: await fetchPublicArticlesOf(profile.userId, { onlyParents: true }) };
}

interface ProfilePageProps {
  username: string;
  /** Its owner has come to change it. */
  beginsWithEditing?: boolean;
}

/** What others see of a person: the name, and the documents that everybody can find. */
export function ProfilePage({ beginsWithEditing = false, username }: ProfilePageProps): ReactElement {
  const { error, recompute, state: profile } = useAsyncWithLoader(() => loadProfile(username), [username]);
  // The prop counts only for the first render; after that the state alone decides. On somebody
  // else's profile it has no effect, since the form also asks for isOwn.
  const [isEditing, setEditing] = useState(beginsWithEditing);
  const user = useReactive(() => SignInStore.get()?.user, [], "ProfilePage");
  if (error) {
    // A further failure shows here too.
    return (
      <EmptyState
        title={translate("This profile could not be loaded.")}
        action={<Button onClick={() => recompute().catch(() => {})}>{translate("Try again")}</Button>}
      />
    );
  }
  if (!profile) return <CenteredSpinner />;
  // Decided by id and not by username. When nobody is signed in, the right side is undefined and
  // equals no profile's id, so neither the form nor its button appears.
  const isOwn = profile.userId === user?._id;
  // For the owner the name from the store wins, because the loaded profile still holds the old one
  // after a save. An empty name falls through to the username as well, which is why this is || and
  // not ??.
  const name = (isOwn ? user.displayName : profile.displayName) || username;
  return (
    <div className="h-full overflow-y-auto px-6 pt-11 pb-16">
      <div className="mx-auto max-w-[680px]">
        <header className="flex items-center gap-4">
          <Avatar name={name} pictureUrl={profile.avatar} size={64} />
          {isOwn && isEditing ? (
            <NameForm name={name} onDone={() => setEditing(false)} />
          ) : (
            <>
              <span className="min-w-0 flex-1">
                <h1 className="truncate font-bold text-2xl">{name}</h1>
                <span className="text-ui zq-clr-content-tertiary">@{username}</span>
              </span>
              {isOwn && <Button onClick={() => setEditing(true)}>{translate("Edit Profile")}</Button>}
            </>
          )}
        </header>
        <h2 className="mt-10 mb-2 font-semibold text-lg">{translate("Shared documents")}</h2>
        {profile.articles.length === 0 && (
          <p className="text-ui zq-clr-content-secondary">{translate("There are none that everybody can find.")}</p>
        )}
        <ul className="-mx-2">
          {profile.articles.map((article) => (
            <li key={article._id}>
              <button
                type="button"
                className="flex h-9 w-full items-center gap-2 rounded-sm px-2 text-start hover:zq-clr-background-secondary"
                onClick={() => router.goToPath(`/article/${article._id}`)}
              >
                <TextDocumentIcon size={16} className="shrink-0" />
                <span className="truncate">{titleOf(article) || translate("Untitled document")}</span>
              </button>
            </li>
          ))}
        </ul>
      </div>
    </div>
  );
}

/**
 * Closes only once the backend has taken the new name; after a failure it stays open with what was
 * typed. It starts with the name on display, which is the username when there is no display name.
 */
function NameForm({ name, onDone }: { name: string; onDone(): void }): ReactElement {
  const [typed, setTyped] = useState(name);
  const { isLoading, run } = useAsyncAction(async () => {
    try {
      const { user } = await callServerApi("/auth/change_profile", {
        method: "POST",
        data: { displayName: nameFrom(typed) },
        schema: signInAnswer.pick({ user: true }),
      });
      // The rest of the sign-in is carried over and only the user is replaced, by the one from the
      // answer rather than by what was typed, so the page shows the name as the backend returned
      // it.
      SignInStore.set({ ...SignInStore.get()!, user: user as SignedInUser });
      onDone();
    } catch (error) {
      toast.error(failureText(error));
    }
  });
  const problem = nameProblem(typed);
  // nameProblem finds nothing wrong with an empty name, so that is tested separately: two spaces
  // show no error, yet cannot be saved.
  const isFit = typed.trim() !== "" && !problem;
  const save = (event: FormEvent) => {
    // Otherwise the browser would submit the form by itself and load the page anew.
    event.preventDefault();
    if (isFit) void run();
  };
  return (
    <form onSubmit={save} className="flex min-w-0 flex-1 items-center gap-2">
      <TextField
        autoFocus
        className="flex-1"
        aria-label={translate("Name")}
        value={typed}
        error={problem}
        onChange={setTyped}
      />
      <Button type="submit" kind="primary" isLoading={isLoading} disabled={!isFit}>
        {translate("Save")}
      </Button>
      <Button kind="quiet" onClick={onDone}>
        {translate("Cancel")}
      </Button>
    </form>
  );
}
