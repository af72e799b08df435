/** What `cardUpgrades` of `client/model/upgrades/` loads. */
export * from "./card_upgrades.ts";
export * from "./exam_upgrades.ts";
export * from "./goal_upgrades.ts";
export * from "./scheduler_upgrades.ts";
