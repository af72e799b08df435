/*
 * Tells the user, as an alert, why a plugin's manifest was refused, with one line for each error.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";

export function ManifestErrorsView({
  pluginDescriptor,
  what,
  errors,
}: {
  pluginDescriptor: string;
  /**
   * Completes the sentence "could not be …", as "installed" does.
   */
  what: string;
  /**
   * Each text is also the React key of its line, so they should differ.
   */
  errors: readonly string[];
}): ReactElement {
  return (
    <div role="alert" className="select-text break-words text-sm">
      <p className="font-semibold">
        {translate(
          "The plugin {{pluginDescriptor}} could not be {{what}} due to the following errors while loading its manifest:",
          { pluginDescriptor, what },
        )}
      </p>
      <ul className="mt-1 list-disc ps-4">
        {errors.map((error) => (
          <li key={error}>{error}</li>
        ))}
      </ul>
    </div>
  );
}
