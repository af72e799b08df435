/** The parameters that stand in an address, by name. */
export type RouteParams = Record<string, string>;

export interface RouteDefinition {
  /** How the rest of the code names the route. */
  name: string;
  /** The address, where ":name" stands for a parameter and ":name?" at the end for one that may be missing. */
  path: string;
  /** Stands after the application's name in the window title. */
  title?: string;
  /**
   * Runs whenever the window comes to an address of this route. An action that first loads its code or data answers with what
   * it shows then: that runs only if the user has not gone elsewhere meanwhile.
   */
  action(params: RouteParams, query: RouteParams): void | Promise<void | (() => void | Promise<void>)>;
  /** Tested at registration: only exactly true keeps the route out. */
  disabled?(): unknown;
}

/** The routes of one feature, or of the whole page. */
export class RouteDefinitionTable {
  constructor(
    readonly defsByPath = new Map<string, RouteDefinition>(),
    readonly defsByName = new Map<string, RouteDefinition>(),
  ) {}

  /** A later definition takes the place of an earlier one with its path or its name. */
  route(definition: RouteDefinition): this {
    this.defsByPath.set(definition.path, definition);
    this.defsByName.set(definition.name, definition);
    return this;
  }

  /** Adds the other table's routes. What both have stays as it is here. */
  merge(other: RouteDefinitionTable): this {
    addMissing(this.defsByPath, other.defsByPath);
    addMissing(this.defsByName, other.defsByName);
    return this;
  }
}

export function makeRouteDefinitionTable(): RouteDefinitionTable {
  return new RouteDefinitionTable();
}

function addMissing<V>(target: Map<string, V>, source: ReadonlyMap<string, V>): void {
  for (const [key, value] of source) if (!target.has(key)) target.set(key, value);
}
