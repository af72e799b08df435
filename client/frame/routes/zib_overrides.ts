import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { router } from "./page_router.ts";

/** Notes that have a page of their own in place of their outline. Its route gets the parameter `zibId`, and is `disabled` while its feature is off. */
const overrides = [
  {
    route: "Next.course",
    appliesTo: (zib: ZibObject) => zib.isFolder() && zib.hasPowerup(BuiltInPowerupCode.Class),
  },
];

export function findZibOverride(zib: ZibObject): { route: string } | undefined {
  return overrides.find(({ route, appliesTo }) => router.has(route) && appliesTo(zib));
}

/** False when the caller has to open the note itself. */
export function tryOpenZibOverride(zib: ZibObject): boolean {
  const override = findZibOverride(zib);
  if (override) router.go(override.route, { zibId: zib._id });
  return override !== undefined;
}
