/*
 * Joins the deploy channel and app version into one name; platform and server type are constants.
 */
import { AppVersion } from "#libs/shared/app_version.ts";
import { Env } from "#libs/shared/env.ts";

/** The name under which reports are counted. */
export function getReleaseName(): string {
  if (Env.productionDeploy.isAlpha) return `alpha-${AppVersion}`;
  if (Env.productionDeploy.isBeta) return `beta-${AppVersion}`;
  // No hyphen here, unlike above: version 1.2 gives prod1.2.
  return `prod${AppVersion}`;
}

export function getPlatformType(): string {
  return "desktop";
}

export function getServerType(): string {
  return "production";
}
