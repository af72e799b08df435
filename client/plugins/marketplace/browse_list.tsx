/*
 * Lists the plugins or themes that others have published, for somebody who is signed in, and
 * offers to install them. The list is fetched once PublicList mounts, ranked against the query,
 * narrowed to what fits the kind and the device, and sorted by number of installs. Cards for those
 * already installed stand in a section of their own below the rest. A card reports back through
 * two callbacks: onChosen takes the id of an installed plugin, onOpen the whole record of one that
 * is not.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { SignInNotice } from "#client/ui/controls/sign_in_notice.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { Env } from "#libs/shared/env.ts";
import { getInstalledPlugins } from "../host/installed_plugins.ts";
import { ManifestErrorsView } from "./manifest_errors.tsx";
import { isOfKind, NoResultsView, type PageKind } from "./page_kinds.tsx";
import { rankMarketplaceItems } from "./plugin_ranking.ts";
import { originOfPlugin, useInstallation } from "./public_plugin_page.tsx";
import { fetchPublicPlugins, type PublicPlugin } from "./public_plugins.ts";

interface BrowseListProps {
  kind: PageKind;
  query: string;
  /** Shown even though it may be unlisted. */
  linkedId?: string;
  /** It is installed. */
  onChosen(pluginId: string): void;
  /** What is known of it before. */
  onOpen(plugin: PublicPlugin): void;
}

/**
 * The fetch and its state live in PublicList, so nothing is requested while the user is signed
 * out. Signing in mounts it afresh, with attempt 0.
 */
export function BrowseList(props: BrowseListProps): ReactElement {
  const isOut = useReactive(() => isSignedOut(), [], "isSignedOut");
  return isOut ? (
    <SignInNotice
      title={translate("Sign in to see what others have written")}
      redirectTo={props.linkedId && surroundingWindow().pathForRouteName("PluginById", { id: props.linkedId })}
    />
  ) : (
    <PublicList {...props} />
  );
}

/** What others have written for everybody, the most used first. */
function PublicList({ kind, query, linkedId, onChosen, onOpen }: BrowseListProps): ReactElement {
  const [attempt, setAttempt] = useState(0);
  // Both outcomes carry the attempt they belong to, and a failure becomes a value without data.
  // After a failed attempt 0, "Try again" sets 1: the old result no longer matches, so the spinner
  // shows until the new one is there.
  const loaded = useAsync(
    () =>
      fetchPublicPlugins().then(
        (data) => ({ attempt, data }),
        () => ({ attempt, data: undefined }),
      ),
    [attempt],
  );
  // Has to stand before the early returns below, since React needs the same hooks in each render.
  const installed = useReactive(() => getInstalledPlugins(), [], "installedPlugins");
  if (loaded?.attempt !== attempt) return <CenteredSpinner />;
  if (!loaded.data) {
    return (
      <EmptyState
        title={translate("The list could not be loaded.")}
        action={<Button onClick={() => setAttempt(attempt + 1)}>{translate("Try again")}</Button>}
      />
    );
  }
  const ranked = rankMarketplaceItems(
    loaded.data,
    query,
    ({ latestManifest }) => latestManifest.name,
    ({ latestManifest }) => latestManifest.description,
  );
  // An unlisted plugin passes only if the link named it, and even then it must be of the right
  // kind. On a phone a manifest that leaves out enableOnMobile counts as a no. The sort is stable,
  // so plugins with equally many installs keep the order that the ranking gave them.
  const shown = ranked
    .filter(
      ({ _id, latestManifest }) =>
        isOfKind(kind, latestManifest) &&
        (!latestManifest.unlisted || _id === linkedId) &&
        (!Env.mobile.mode.isPhone || latestManifest.enableOnMobile === true),
    )
    .toSorted((one, other) => other.numInstalls - one.numInstalls);
  if (shown.length === 0) return <NoResultsView kind={kind} />;
  // Splits by the live record of installed plugins, so a card moves to the lower section as soon
  // as its id turns up there.
  const present = shown.filter(({ _id }) => installed[_id]);
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <ul className="divide-y">
        {shown
          .filter(({ _id }) => !installed[_id])
          .map((plugin) => (
            <PluginCard key={plugin._id} plugin={plugin} onChosen={onChosen} onOpen={onOpen} />
          ))}
      </ul>
      {present.length > 0 && (
        <section className="mt-3 border-t pt-3">
          <h3 className="px-2 font-semibold text-sm zq-clr-content-secondary">{translate("Installed")}</h3>
          <ul className="divide-y">
            {present.map((plugin) => (
              <PluginCard key={plugin._id} plugin={plugin} isInstalled onChosen={onChosen} onOpen={onOpen} />
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}

interface PluginCardProps extends Pick<BrowseListProps, "onChosen" | "onOpen"> {
  plugin: PublicPlugin;
  isInstalled?: boolean;
}

/**
 * Errors of an installation belong to the card that started it and appear below its description.
 * The name and the button do the same for an installed plugin, but differ for another: the name
 * opens its page, the button installs it at once.
 */
function PluginCard({ plugin, isInstalled, onChosen, onOpen }: PluginCardProps): ReactElement {
  const { _id, latestManifest } = plugin;
  const { errors, install, isInstalling } = useInstallation(plugin, onChosen);
  return (
    <li className="flex flex-col gap-1.5 px-2 py-2.5 text-ui">
      <div className="flex items-start gap-3">
        <button
          type="button"
          className="min-w-0 flex-1 text-start"
          onClick={() => (isInstalled ? onChosen(_id) : onOpen(plugin))}
        >
          <span className="block truncate">{latestManifest.name}</span>
          <span className="block text-sm zq-clr-content-tertiary">{originOfPlugin(plugin)}</span>
        </button>
        {isInstalled ? (
          <Button size="small" onClick={() => onChosen(_id)}>
            {translate("Show")}
          </Button>
        ) : (
          <Button size="small" isLoading={isInstalling} onClick={install}>
            {translate("Install")}
          </Button>
        )}
      </div>
      {latestManifest.description && <p className="text-sm">{latestManifest.description}</p>}
      {errors.length > 0 && (
        <ManifestErrorsView pluginDescriptor={latestManifest.name} what="installed" errors={errors} />
      )}
    </li>
  );
}
