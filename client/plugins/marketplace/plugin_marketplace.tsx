/*
 * Opens the popup in which plugins and themes are browsed, installed, managed and tried out from
 * an address. The openers choose the kind and pass on a link; PluginMarketplace turns that into
 * its first tab and page. From then on its own state decides what stands beside the list, or in
 * place of it where there is little room. Each way of installing ends in goToPlugin, which leads
 * to the page of the new plugin among the installed ones.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useKeptFields } from "#client/ui/hooks/use_kept_draft.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useElementSize } from "#client/ui/hooks/use_resize_observer.ts";
import { CloseIcon, PuzzlePieceIcon, RefreshIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { Env } from "#libs/shared/env.ts";
import { autoUpdateAllPlugins, getInstalledPlugins, installPluginFromUrl } from "../host/installed_plugins.ts";
import { startPlugins } from "../host/plugin_manager.ts";
import { BrowseList } from "./browse_list.tsx";
import { ManifestErrorsView } from "./manifest_errors.tsx";
import { isOfKind, kindOf, NoResultsView, type PageKind, textsOfKind } from "./page_kinds.tsx";
import { PluginList } from "./plugin_list.tsx";
import { PluginPage } from "./plugin_page.tsx";
import { rankMarketplaceItems } from "./plugin_ranking.ts";
import { PublicPluginPage } from "./public_plugin_page.tsx";
import { fetchPublicPlugins, type PublicPlugin } from "./public_plugins.ts";

type Tab = "browse" | "manage" | "build";

/** Below that, the page of a plugin takes the place of the list. */
const NARROW = 700;

export function openPlugins(kind: PageKind = "plugins", link?: MarketplaceLink): void {
  // Without a link the spread adds nothing, and the popup starts with the installed ones.
  setPopupContent(<PluginMarketplace kind={kind} {...link} />, {
    "aria-label": textsOfKind[kind].title(),
    "data-test": "plugins",
    size: "lg",
    contentClassName: "",
    bottomSheetProps: { height: "100%", headerOnlyDrag: true, contentStyle: { padding: 0, overflow: "hidden" } },
  });
}

/** A link to one that somebody has shared. An unlisted one is found by it only. */
export async function openPluginById(id: string): Promise<void> {
  // An installed plugin needs neither an account nor the network: its own manifest tells the kind.
  const installed = getInstalledPlugins()[id];
  if (installed) return openPlugins(kindOf(installed.manifest), { linkedId: id });
  // The list of public ones then offers to sign in.
  if (isSignedOut()) return openPlugins("plugins", { linkedId: id });
  try {
    const plugin = (await fetchPublicPlugins()).find(({ _id }) => _id === id);
    // The id lets the list show the plugin even if it is unlisted; the record opens its page right
    // away. A failed request ends in the catch instead, so the user can tell a wrong link from a
    // lookup that did not work.
    if (plugin) openPlugins(kindOf(plugin.latestManifest), { linkedId: id, linked: plugin });
    else toast.error(translate("There is no such plugin."));
  } catch {
    toast.error(translate("The plugin could not be looked up. Please try the link again later."));
  }
}

/**
 * Serves as the starting values of the popup's state. The id applies to an installed plugin and to
 * a public one alike.
 */
interface MarketplaceLink {
  linkedId?: string;
  /** As long as it is not installed. */
  linked?: PublicPlugin;
}

/** Installs plugins or themes, and says what each may do. */
function PluginMarketplace({ kind, linkedId, linked }: MarketplaceLink & { kind: PageKind }): ReactElement {
  const [frame, { width }] = useElementSize<HTMLDivElement>();
  // Read at the first render only: a linked plugin that is not installed starts under Browse,
  // everything else under Installed.
  const [tab, setTab] = useState<Tab>(linkedId && !getInstalledPlugins()[linkedId] ? "browse" : "manage");
  const [query, setQuery] = useState("");
  const [opened, setOpened] = useState(linked);
  const [selectedId, setSelectedId] = useState(linkedId);
  const canBrowse = useReactive(() => isBackendInReach(), [], "isBackendInReach");
  // On a phone, plugins whose manifest does not enable them there are left out, as they are in the
  // public list.
  const plugins = useReactive(
    () =>
      Object.values(getInstalledPlugins()).filter(
        ({ manifest }) => isOfKind(kind, manifest) && (!Env.mobile.mode.isPhone || manifest.enableOnMobile === true),
      ),
    [kind],
    "installedPlugins",
  );
  const result = rankMarketplaceItems(
    plugins,
    query,
    ({ manifest }) => manifest.name,
    ({ manifest }) => manifest.description,
  );
  // The search is cleared because it could hide the new plugin from the list, and the opened
  // public page because it would otherwise be back on the next visit to Browse.
  const goToPlugin = (id: string) => {
    setTab("manage");
    setQuery("");
    setOpened(undefined);
    setSelectedId(id);
  };
  // Looked up among all plugins of this kind and not in the search result, so typing a query does
  // not close the page. Once the plugin is uninstalled this finds nothing.
  const selected = plugins.find(({ pluginId }) => pluginId === selectedId);
  // The width is 0 until the frame has been measured, which counts as wide. After that 699 is
  // narrow and 700 is not.
  const isNarrow = width > 0 && width < NARROW;
  // The list of public plugins has their pages beside it.
  const openedPublic = tab === "browse" ? opened : undefined;
  // An opened public plugin comes first, then the selected one. With room for both columns the
  // first installed plugin fills the gap; in a narrow frame that would cover the list before
  // anybody chose.
  const shown = openedPublic ? undefined : (selected ?? (isNarrow ? undefined : plugins[0]));
  // At a width of 500 with nothing selected, the list has the frame to itself. Selecting a plugin
  // hides it, and the back button clears the selection, which brings it back.
  const showsList = !isNarrow || !(selected || openedPublic);
  // Also true in a wide frame when no plugin is there to show, so that the list fills the empty
  // space.
  const isAlone = isNarrow || !(shown || openedPublic);
  return (
    <div ref={frame} className="relative flex max-h-[min(850px,100vh-48px)] min-h-80 overflow-hidden max-sm:h-full">
      <IconButton
        icon={CloseIcon}
        label={translate("Close")}
        className="absolute end-4 top-4 z-10"
        onClick={() => void closePopup(true, true)}
      />
      {showsList && (
        <div
          className={`flex flex-col gap-3 px-2 py-3 zq-clr-background-secondary ${isAlone ? "w-full" : "w-[288px] shrink-0 border-e"}`}
        >
          {/* Without a plugin beside it, the button that closes the page stands in this row. */}
          <div className={`flex items-center justify-between gap-3 ps-2 ${isAlone ? "pe-12" : "pe-2"}`}>
            <h2 className="font-bold text-base">{textsOfKind[kind].title()}</h2>
            <div className="flex flex-1 justify-end">
              <SegmentedControl
                theme="pill"
                compact
                segments={[
                  ...(canBrowse ? [{ value: "browse" as const, label: translate("Browse") }] : []),
                  { value: "manage" as const, label: translate("Installed") },
                  { value: "build" as const, label: translate("Build") },
                ]}
                value={tab}
                onSelect={setTab}
              />
            </div>
          </div>
          {tab !== "build" && (tab === "browse" || plugins.length > 0) && (
            <TextField
              aria-label={translate("Search {{itemType}}...", { itemType: kind })}
              placeholder={translate("Search {{itemType}}...", { itemType: kind })}
              icon={SidebarSearchIcon}
              value={query}
              onChange={setQuery}
            />
          )}
          {tab === "build" ? (
            <BuildTab onInstalled={goToPlugin} />
          ) : tab === "browse" ? (
            <BrowseList kind={kind} query={query} linkedId={linkedId} onChosen={goToPlugin} onOpen={setOpened} />
          ) : plugins.length === 0 ? (
            <EmptyState
              icon={PuzzlePieceIcon}
              title={textsOfKind[kind].none()}
              action={
                <Button onClick={() => setTab(canBrowse ? "browse" : "build")}>
                  {canBrowse ? translate("Browse") : translate("Build")}
                </Button>
              }
            >
              {canBrowse ? textsOfKind[kind].wayOut() : textsOfKind[kind].whatItIs()}
            </EmptyState>
          ) : (
            <>
              <div className="min-h-0 flex-1 overflow-y-auto">
                {result.length > 0 ? (
                  <PluginList plugins={result} selectedId={shown?.pluginId} onSelect={setSelectedId} />
                ) : (
                  <NoResultsView kind={kind} />
                )}
              </div>
              <CheckForUpdatesButton />
            </>
          )}
        </div>
      )}
      {openedPublic && (
        <PublicPluginPage
          key={openedPublic._id}
          plugin={openedPublic}
          onInstalled={goToPlugin}
          onBack={isNarrow ? () => setOpened(undefined) : undefined}
        />
      )}
      {shown && (!isNarrow || selected) && (
        <PluginPage
          key={shown.pluginId}
          plugin={shown}
          onBack={isNarrow ? () => setSelectedId(undefined) : undefined}
        />
      )}
    </div>
  );
}

/**
 * Updates all plugins, whichever kind the popup shows, and names those that failed.
 */
function CheckForUpdatesButton(): ReactElement {
  const [isChecking, setChecking] = useState(false);
  const check = async () => {
    setChecking(true);
    // Clearing the mark in finally frees the button even if the call rejects; the list of failures
    // passes through unchanged.
    const failed = await autoUpdateAllPlugins().finally(() => setChecking(false));
    if (failed.length === 0) toast.success(translate("Your plugins are up to date."));
    else toast.error(translate("Could not be updated: {{names}}", { names: failed.join(", ") }));
  };
  return (
    <Button
      kind="quiet"
      startEnhancer={RefreshIcon}
      isLoading={isChecking}
      className="self-start"
      onClick={() => void check()}
    >
      {translate("Check for Updates")}
    </Button>
  );
}

/** For whoever writes a plugin: it is installed from where it is served. */
function BuildTab({ onInstalled }: { onInstalled(id: string): void }): ReactElement {
  const { fields, set, forget } = useKeptFields("pluginAddress", { address: "http://localhost:8080" });
  const { address } = fields;
  const [errors, setErrors] = useState<readonly string[]>([]);
  const [isBusy, setBusy] = useState(false);
  // Errors in the manifest come back as part of the result. They leave the form and its address as
  // they are for another try.
  const install = async (event: FormEvent) => {
    // Keeps the browser from sending the form itself, which would load the page anew.
    event.preventDefault();
    setBusy(true);
    const result = await installPluginFromUrl(address.trim());
    setBusy(false);
    // Also clears the errors of an earlier try when this one succeeds.
    setErrors(result.errors ?? []);
    if (result.errors) return;
    // Installing alone does not start the plugin here. onInstalled comes last, because it changes
    // the tab and so removes this form.
    startPlugins();
    forget();
    onInstalled(result.plugin.pluginId);
  };
  return (
    <form onSubmit={install} className="flex flex-col gap-3 px-2 text-ui">
      <TextField
        label={translate("Address of the plugin")}
        hint={translate("Its server has to send the header “Access-Control-Allow-Origin: *”.")}
        value={address}
        onChange={(next) => set({ address: next })}
        autoFocus
      />
      <Button type="submit" kind="primary" isLoading={isBusy} className="self-start">
        {translate("Install")}
      </Button>
      {errors.length > 0 && <ManifestErrorsView pluginDescriptor={address} what="installed" errors={errors} />}
    </form>
  );
}
