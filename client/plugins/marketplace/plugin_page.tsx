/*
 * Shows one installed plugin: whether it failed to start, what it may do, what it has added, and
 * its readme. Permissions compares the scopes that the manifest requires with those the user has
 * allowed, and writes each change back to the plugin's record. The page holds no copy of that
 * record, so a change shows when the parent passes the new one. The menu leads to settings, bug
 * reports and removal.
 */
import { type ReactElement, useLayoutEffect } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { SectionHeading } from "#client/ui/display/text.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowLeftIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { SanitizedMarkdownView } from "#client/ui/markdown/sanitized_markdown_view.tsx";
import { settingsPage } from "#client/ui/needs.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { type InstalledPlugin, uninstallPlugin, updateInstalledPluginInfo } from "../host/installed_plugins.ts";
import { getPluginFailure } from "../host/plugin_manager.ts";
import { putStylesAside } from "../host/plugin_styles.ts";
import { isSameScope, type ScopeDescriptor } from "../host/scope_descriptor.ts";
import { PluginContributionInfo } from "./contribution_info.tsx";
import { PluginEnabledSwitch } from "./plugin_list.tsx";
import { addressOfPublicPlugin } from "./public_plugins.ts";
import { scopeInWords } from "./scope_words.ts";
import { PluginShareSection } from "./share_section.tsx";

export interface PluginPageProps {
  plugin: InstalledPlugin;
  /** Where the page takes the place of the list. */
  onBack?(): void;
}

/** What one plugin may do, and what its maker says of it. */
export function PluginPage({ plugin, onBack }: PluginPageProps): ReactElement {
  const { manifest, pluginId } = plugin;
  const failure = useReactive(() => getPluginFailure(pluginId), [pluginId], "pluginFailure");
  return (
    <div className="flex h-full min-w-0 flex-1 flex-col">
      <header className="flex items-center gap-2 px-6 pt-5 pb-1 pe-14">
        {onBack && <IconButton icon={ArrowLeftIcon} label={translate("Back")} onClick={onBack} />}
        <h2 className="min-w-0 flex-1 truncate font-bold text-lg">{manifest.name}</h2>
        {onBack && <PluginEnabledSwitch plugin={plugin} />}
        <Menu options={() => pluginOptions(plugin)} placement="bottom-end">
          <IconButton icon={SidebarMoreIcon} label={translate("More")} />
        </Menu>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-6 pb-6">
        <p className="text-sm zq-clr-content-tertiary">
          {[manifest.version, manifest.author].filter(Boolean).join(" · ")}
        </p>
        {failure && (
          <p role="alert" className="mt-3 whitespace-pre-line text-ui text-(--danger)">
            {translate("It could not be started: {{failure}}", { failure })}
          </p>
        )}
        <Permissions plugin={plugin} />
        <PluginContributionInfo pluginId={pluginId} />
        {(manifest.readme ?? manifest.description) && (
          <PluginReadme text={manifest.readme ?? manifest.description ?? ""} baseUrl={plugin.baseUrl} />
        )}
        {plugin.baseUrl === addressOfPublicPlugin(pluginId) && (
          <PluginShareSection pluginId={pluginId} name={manifest.name} author={manifest.author} />
        )}
      </div>
    </div>
  );
}

/** At first all of it is asked for at once. Later each box counts by itself. */
function Permissions({ plugin }: { plugin: InstalledPlugin }): ReactElement {
  const { pluginId, userScopes, manifest } = plugin;
  const isAllowed = (scope: ScopeDescriptor) => userScopes.some((allowed) => isSameScope(allowed, scope));
  // What was allowed holds on when a newer version no longer asks for it.
  const isAskedFor = (scope: ScopeDescriptor) => manifest.requiredScopes.some((asked) => isSameScope(asked, scope));
  // Required scopes come first, then allowed ones that are no longer required. With A and B
  // required and B and C allowed, this gives A, B, C, so C can still be taken back.
  const asked = [...manifest.requiredScopes, ...userScopes.filter((scope) => !isAskedFor(scope))];
  // Decides between the single "Allow" button and separate boxes. Unticking the last box leads
  // back to the button.
  const isAnyAllowed = userScopes.length > 0;
  // False for a plugin that requires nothing, since every holds for an empty list.
  const asksForMore = !manifest.requiredScopes.every(isAllowed);
  // A layout effect runs before the browser paints, so the request is not seen first with the
  // styles still in place. What putStylesAside returns is the cleanup, run when nothing more is
  // asked for or the page closes.
  useLayoutEffect(() => (asksForMore ? putStylesAside() : undefined), [asksForMore]);
  // Replaces the whole list, so callers pass all that is to stay allowed. A box first drops its
  // own scope and adds it again only when ticked, which keeps it from being there twice.
  const set = (scopes: ScopeDescriptor[]) => void updateInstalledPluginInfo(pluginId, { userScopes: scopes });
  // Runs parallel to asked: the boxes take their label by index, so both need the same order and
  // length.
  const words = useReactive(() => asked.map((scope) => scopeInWords(scope, nameOfNote)), [plugin], "scopeWords");
  return (
    <section className="mt-5">
      <SectionHeading>{translate("What it may do")}</SectionHeading>
      {asked.length === 0 ? (
        <p className="mt-2 text-ui">{translate("It sees none of your notes.")}</p>
      ) : isAnyAllowed ? (
        <div className="mt-2 flex flex-col gap-2.5 rounded-md border px-4 py-3">
          {asked.map((scope, index) => (
            <Checkbox
              key={words[index]}
              label={words[index]}
              checked={isAllowed(scope)}
              onChange={(checked) =>
                set([...userScopes.filter((allowed) => !isSameScope(allowed, scope)), ...(checked ? [scope] : [])])
              }
            />
          ))}
        </div>
      ) : (
        <div className="mt-2 rounded-md border px-4 py-3 text-ui">
          <p>{translate("It would like to:")}</p>
          <ul className="my-2 list-disc ps-5">
            {words.map((each) => (
              <li key={each}>{each}</li>
            ))}
          </ul>
          <Button kind="primary" onClick={() => set(asked)}>
            {translate("Allow")}
          </Button>
        </div>
      )}
      <p className="mt-2 text-sm zq-clr-content-tertiary">
        {translate("Nothing else is open to it. What it reads, it can also send to others.")}
      </p>
    </section>
  );
}

/**
 * Falls back to the id when the note is not found or its text is empty, so a scope is never shown
 * without saying which note it concerns.
 */
function nameOfNote(zibId: string): string {
  return getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId)?.getKeyAsString() || zibId;
}

function PluginReadme({ text, baseUrl }: { text: string; baseUrl: string }): ReactElement {
  // A first-level heading in the readme is drawn as a second-level one, the level of the plugin's
  // name above.
  const heading = { component: "h2" as const, props: {} };
  // Also where an address stands apart: "[logo]: /logo.png". Footnotes look alike.
  const beforeAddresses = /(!\[[^\]]*\]\(|^\[(?!\^)[^\]]+\]:\s*|<img\b[^>]*?\ssrc=["'])\/(?!\/)/gim;
  // Makes addresses of images that start at the root point to the plugin's server. The slash is
  // replaced too, so baseUrl has to end in one: with "B/", "/logo.png" becomes "B/logo.png".
  // Addresses with two leading slashes, relative ones and ordinary inline links stay as they are.
  const withAddresses = text.replace(beforeAddresses, `$1${baseUrl}`);
  return (
    <div className="mt-6 border-t pt-6">
      <SanitizedMarkdownView contentSource="authored" options={{ overrides: { h1: heading } }}>
        {withAddresses}
      </SanitizedMarkdownView>
    </div>
  );
}

function pluginOptions({ pluginId, manifest, enabled }: InstalledPlugin): MenuEntry[] {
  const { repoUrl } = manifest;
  // Only web addresses are opened; a manifest with another scheme, or with none, gets no such
  // entry.
  const canReport = repoUrl !== undefined && /^https?:/i.test(repoUrl);
  return [
    ...(enabled ? [{ label: translate("Settings"), action: () => settingsPage().open("Plugin Settings") }] : []),
    ...(canReport
      ? [
          {
            label: translate("Report bugs"),
            // Cuts off ".git" and closing slashes before adding the path: "team/tool.git/" turns
            // into "team/tool/issues/new". With "noopener" the new page gets no hold of this
            // window.
            action: () => void open(`${repoUrl.replace(/(\.git)?\/*$/, "")}/issues/new`, "_blank", "noopener"),
          },
        ]
      : []),
    {
      label: translate("Uninstall"),
      isDangerous: true,
      // Nothing is removed unless the user confirms.
      async action() {
        const question = translate("Do you really want to uninstall {{pluginName}}?", { pluginName: manifest.name });
        if (await confirmUser(question, { buttonKind: "danger", acceptButtonLabel: translate("Uninstall") }))
          await uninstallPlugin(pluginId);
      },
    },
  ];
}
