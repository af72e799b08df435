/*
 * Shows a public plugin and installs it on request. The page gets its install action from a hook,
 * which first asks about a conflict with the built-in tabs, then installs from the plugin's
 * address and either keeps the errors for display or starts the plugins and reports the new id.
 * The errors and the loading state live in the hook, so whoever calls it decides how to show them.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ArrowLeftIcon } from "#client/ui/icons/icons.ts";
import { installPluginFromUrl } from "../host/installed_plugins.ts";
import { startPlugins } from "../host/plugin_manager.ts";
import { ManifestErrorsView } from "./manifest_errors.tsx";
import { addressOfPublicPlugin, confirmTabsConflictBeforeInstall, type PublicPlugin } from "./public_plugins.ts";
import { PluginShareSection } from "./share_section.tsx";

/** `errors`: why it could not be installed. */
export function useInstallation({ _id }: PublicPlugin, onInstalled: (pluginId: string) => void) {
  const [errors, setErrors] = useState<readonly string[]>([]);
  const { isLoading, run } = useAsyncAction(async () => {
    // Whoever answers no leaves here before anything is fetched, and errors of an earlier attempt
    // stay as they were.
    if (!(await confirmTabsConflictBeforeInstall(_id))) return;
    const result = await installPluginFromUrl(addressOfPublicPlugin(_id));
    // A success sets an empty list, which clears what an earlier attempt had left on the page.
    setErrors(result.errors ?? []);
    if (result.errors) return;
    // Comes before the callback, so that starting has at least been asked for when the caller
    // hears of the new plugin.
    startPlugins();
    onInstalled(result.plugin.pluginId);
  });
  // The promise is dropped with `void`, so a click handler gets nothing back and has to watch
  // `isInstalling` and `errors` instead.
  return { errors, install: () => void run(), isInstalling: isLoading };
}

/** Who has written it, and how many use it. */
export const originOfPlugin = ({ latestManifest, numInstalls }: PublicPlugin): string =>
  [
    latestManifest.author,
    numInstalls === 1 ? translate("1 install") : translate("{{count, number}} installs", { count: numInstalls }),
  ]
    .filter(Boolean)
    .join(" · ");

interface PublicPluginPageProps {
  plugin: PublicPlugin;
  onInstalled(pluginId: string): void;
  /** Where the page takes the place of the list. */
  onBack?(): void;
}

/** One that others have written, before it is installed. */
export function PublicPluginPage({ onBack, onInstalled, plugin }: PublicPluginPageProps): ReactElement {
  const { _id, latestManifest } = plugin;
  const { author, description, name } = latestManifest;
  const { errors, install, isInstalling } = useInstallation(plugin, onInstalled);
  return (
    <div className="min-w-0 flex-1 overflow-y-auto px-6 pt-5 pb-6 text-ui">
      <header className="flex items-center gap-2 pe-8">
        {onBack && <IconButton icon={ArrowLeftIcon} label={translate("Back")} onClick={onBack} />}
        <h2 className="min-w-0 flex-1 truncate font-bold text-lg">{name}</h2>
      </header>
      <p className="mt-1 text-sm zq-clr-content-tertiary">{originOfPlugin(plugin)}</p>
      {description && <p className="mt-4">{description}</p>}
      <Button kind="primary" className="mt-5" isLoading={isInstalling} onClick={install}>
        {translate("Install")}
      </Button>
      <p className="mt-2 text-sm zq-clr-content-tertiary">
        {translate("It sees none of your notes before you allow it.")}
      </p>
      {errors.length > 0 && <ManifestErrorsView pluginDescriptor={name} what="installed" errors={errors} />}
      <PluginShareSection pluginId={_id} name={name} author={author} />
    </div>
  );
}
