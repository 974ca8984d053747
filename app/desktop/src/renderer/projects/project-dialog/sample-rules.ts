/** Sample instructions for agents. The project dialog offers them while the field for the project's instructions is
 * empty. */
export const DEFAULT_PROJECT_RULES = `## Project Rules

- Change only what the task asks for, and keep unrelated files as they are.
- Follow the structure, naming and style that the project already has.
- Run the relevant checks and tests before you report a result.
- Do not touch secrets, credentials, generated files or unrelated user changes unless you are asked to.
- End with a short summary of what changed, how it was checked and what is left open.`
