import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { isExperimentKey } from "#client/settings/experiments/experiment_definitions.ts";
import { tryOutExperiment } from "#client/settings/experiments/experiment_overrides.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** For a link by which a new user tries an experiment out. An account that exists stays as it is. */
export function tryExperiment(key: string): void {
  if (!isExperimentKey(key)) {
    console.warn("Invalid experiment", key);
    toast.error(translate("Invalid experiment"));
  } else if (!isSignedOut()) {
    toast.warning(translate("Already logged in; avoiding enabling. Open in incognito for a fresh user."));
  } else tryOutExperiment(key);
}
