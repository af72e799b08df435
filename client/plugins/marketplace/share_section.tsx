/*
 * Offers a link to a plugin's web page, either for the clipboard or as a prepared post. Both
 * buttons use the same address, built while rendering from the web app's base and the plugin id.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SectionHeading } from "#client/ui/display/text.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";

interface PluginShareSectionProps {
  pluginId: string;
  name: string;
  author?: string;
}

/** For plugins that others can install, where they have a page on the web. */
export function PluginShareSection({ author = "", name, pluginId }: PluginShareSectionProps): ReactElement | null {
  // Without a web address there is no page to link to, so the whole section is left out.
  if (!webAppBaseUrl) return null;
  // One slash at the end of the base is dropped, so that “base/” and “base” both give
  // “base/plugins/id”.
  const url = `${webAppBaseUrl.replace(/\/$/, "")}/plugins/${encodeURIComponent(pluginId)}`;
  const copy = async () => {
    // Awaited first, so that a refused clipboard never brings the message of success.
    await navigator.clipboard.writeText(url);
    toast.success(translate("Copied Plugin URL to clipboard"), { id: "plugin-details-copied-plugin-url" });
  };
  const post = () => {
    const text = translate("Check out {{pluginName}} plugin by {{author}} on Kessaro! {{url}}", {
      pluginName: name,
      author,
      url,
    });
    open(`https://twitter.com/intent/tweet?text=${encodeURIComponent(text)}`, "_blank", "noopener");
  };
  return (
    <section className="mt-6 border-t pt-6">
      <SectionHeading>{translate("Share")}</SectionHeading>
      <div className="mt-2 flex gap-2">
        <Button onClick={() => void copy()}>{translate("Copy plugin link")}</Button>
        <Button onClick={post}>{translate("Share to Twitter")}</Button>
      </div>
    </section>
  );
}
