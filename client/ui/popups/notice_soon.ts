import { toast } from "./toast.ts";

/** Most work ends sooner: no notice is to flash by. */
const NOTICE_AFTER_MS = 400;

/** Says what takes longer. Call what it answers when that has ended. */
export function showNoticeSoon(text: string): () => void {
  let shown: string | undefined;
  const timer = setTimeout(() => {
    shown = toast.info(text, { autoClose: false });
  }, NOTICE_AFTER_MS);
  return () => {
    clearTimeout(timer);
    if (shown) toast.dismiss(shown);
  };
}
