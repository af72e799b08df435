/*
 * Copies text to the clipboard and says how it went, either beside the button that was pressed or
 * in a toast. Both ways catch a failed write and show its message, so their callers need no catch
 * of their own.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { toast } from "#client/ui/popups/toast.ts";

interface CopyTextButtonProps {
  label?: string;
  copiedLabel?: string;
  getText(): string;
}

const SHOWN_MS = 2000;

/** Says beside itself how it went. A failure stays there until the next try. */
export function CopyTextButton({ label = "Copy", copiedLabel = "Copied", getText }: CopyTextButtonProps): ReactElement {
  const [result, setResult] = useState<{ error?: string }>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A button that goes away must not leave its reset pending.
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async () => {
    // The timer of an earlier success has to go first, or it would wipe out the result of this try
    // when its 2000 ms are over.
    clearTimeout(timer.current);
    setResult(undefined);
    try {
      // getText runs inside the try, so an error that it throws is shown like a failed write.
      await navigator.clipboard.writeText(getText());
      setResult({});
      timer.current = setTimeout(() => setResult(undefined), SHOWN_MS);
    } catch (error) {
      setResult({ error: messageOf(error) });
    }
  };
  return (
    <span className="inline-flex items-center gap-2">
      <Button size="small" onClick={() => void copy()}>
        {label}
      </Button>
      {result &&
        (result.error === undefined ? (
          <span role="status" className="text-sm zq-clr-content-secondary">
            {copiedLabel}
          </span>
        ) : (
          <span role="alert" className="text-sm zq-clr-content-danger">
            Copy failed: {result.error}
          </span>
        ))}
    </span>
  );
}

export async function copyWithToast(text: string, copied = "Copied"): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    toast.success(copied);
  } catch (error) {
    toast.error(messageOf(error));
  }
}
