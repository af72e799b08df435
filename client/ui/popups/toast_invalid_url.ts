import { translate } from "#client/runtime/translate.ts";
import { toast } from "./toast.ts";

/** For an address that leads nowhere. */
export function toastInvalidUrl(): void {
  toast.error(translate("Invalid URL", {}, "21693266"), { id: "invalidUrl" });
}
