import { AdminPage } from "#client/admin/admin_page.tsx";
import { showScreen } from "../routes/show_screen.tsx";

export function showAdmin(panel?: string, userId?: string): void {
  showScreen(<AdminPage panel={panel} userId={userId} />, { hideRightSidebar: true });
}
