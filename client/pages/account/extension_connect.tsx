import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { mount } from "#client/window/screen/mount.tsx";

/** The page on which a browser extension finds the account. It looks for this element, and calls this function. */
export function showExtensionConnect(): void {
  // Extensions don't reach the windows of the application: there is nothing to give them here.
  Object.assign(window, { createAPIKeyForExtension() {} });
  mount(ExtensionConnect, {});
}

function ExtensionConnect(): ReactElement {
  return (
    <p id="ExtensionConnect" className="p-6 text-ui">
      {translate("Connecting to the Kessaro extension...")}
    </p>
  );
}
