import { useRef, useState } from "react";
import { toast } from "#client/ui/popups/toast.ts";
import { adminPost } from "../requests.ts";
import type { DetailSection, UserDetails } from "./user_record.ts";

interface AdminUserDetail<Section extends DetailSection> {
  data?: UserDetails[Section];
  isLoading: boolean;
  /** Does nothing for what is there already or on its way. After a failure it asks again. */
  load(): Promise<void>;
}

/**
 * What is known of a user in one respect, once it is asked for. Only the last answer is kept: another user's or section's
 * never shows in its place.
 */
export function useAdminUserDetail<Section extends DetailSection>(
  userId: string,
  section: Section,
): AdminUserDetail<Section> {
  const key = `${userId}:${section}`;
  const [answer, setAnswer] = useState<{ key: string; data: UserDetails[Section] }>();
  const [loadingKey, setLoadingKey] = useState<string>();
  const running = useRef(new Set<string>());
  const data = answer?.key === key ? answer.data : undefined;
  return {
    data,
    isLoading: loadingKey === key,
    async load() {
      if (data !== undefined || running.current.has(key)) return;
      running.current.add(key);
      setLoadingKey(key);
      try {
        setAnswer({ key, data: await adminPost("/admin/lookup_user_detail", { userId, section }) });
      } catch (error) {
        console.error("[use_admin_user_detail]", error);
        toast.error("Server error");
      } finally {
        running.current.delete(key);
        setLoadingKey((current) => (current === key ? undefined : current));
      }
    },
  };
}
