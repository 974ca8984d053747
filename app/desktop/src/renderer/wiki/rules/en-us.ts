export const enRules = `# Project Wiki Maintenance Rules

This page is the built-in, shared \`rules.md\` of Quillmere. It explains how the project wiki is maintained. It is shown in the project's configured language and is read-only: it is not written into the repository and cannot be changed from the wiki panel.

## Principles

- Agents maintain the knowledge under \`.quillmere/wiki/\`. People read it and ask for corrections through tasks.
- The project's preferred language is the writing language. Professional terms such as rebase, worktree, commit, branch and diff stay in English.
- The wiki holds durable project knowledge. It never holds scratch notes, secrets, credentials, private tokens or guesses that cannot be verified.
- Every update is factual and can be traced to a task, branch, commit, file, command output or discussion.
- Keep the context. Let documents evolve by appending or by dated revisions, unless the old content is plainly wrong.

## Initialization Rules

- Create \`.quillmere/wiki/\` when the wiki is first needed.
- Create \`worklog/\`, \`design/\`, \`discuss/\`, \`assets/styles/\`, \`assets/scripts/\` and \`assets/images/\`. Do not create \`todos/\`.
- New documents are complete HTML files. Existing Markdown documents stay Markdown and are maintained in place; never convert them in bulk.
- HTML documents refer only to relative resources under \`.quillmere/wiki/assets/\`, never to remote resources.
- Never create, edit or delete \`rules.md\` in the wiki: its home page shows these built-in rules.
- Write documents in the project's configured language. Without one, use the language agreed for the current task.

## Development Rules

### Process Rules

- Complex tasks, architecture changes and refactors start with a design, a test plan and a risk assessment, and wait for the user's confirmation.
- Bug fixes start by judging complexity. Reproduce complex faults first, by a test or a minimal case.

### Design Rules

- Fit the existing structure. Reuse or extend modules, avoid over-engineering, and share common utilities.
- Draw architecture, sequence, call, state and module diagrams as semantic HTML with inline SVG, built from plain elements such as \`<g>\`, \`<rect>\`, \`<path>\`, \`<text>\` and \`<marker>\`. Write comparisons as tables.
- Do not replace a diagram by an image-generation model or tool, a raster image, a screenshot or a canvas.
- \`assets/images/\` holds only factual material, such as product screenshots or photographs.

### Coding Rules

- Follow the public engineering practice of large software companies and common industry conventions, unless the project has its own rules.
- Before writing a complex module, weigh mature open-source or existing modules, and give the reason for the choice.

## Directory Contract

### \`worklog/\`

- The daily progress index. Read \`worklog/README.md\` before writing any worklog, and follow it.
- Name new files \`YYYY-MM-DD-<branch>.html\`, after the working branch with \`-\` for \`/\`, also where \`worklog/README.md\` leaves the branch out. If the day already has a Markdown file, keep using it.
- Mark entries by user, and offer a member filter that defaults to \`All\`.
- Do not record routine Git work or documentation-only changes.

### \`design/\`

- One semantic HTML file per stable feature, such as \`design/wiki-panel.html\`.
- Cover goals, background, approach, current implementation status, key files, accepted decisions, open questions, risks and related discussions.
- Bring the implementation status up to date when code lands.

### Structured TODOs

- Todos, bugs, features and improvements go into Quillmere's todo system, never into \`.quillmere/wiki/todos/\`.
- An older \`todos/\` folder may stay, read-only.

### \`discuss/\`

- One semantic HTML file per open discussion: topic, source, participants, context, options, trade-offs, open questions and next steps.
- Once settled, promote the discussion into \`design/\` and link back to it.

### \`assets/\`

- Shared styles, scripts and images in \`assets/styles/\`, \`assets/scripts/\` and \`assets/images/\`.
- Refer to them by relative paths, so that documents render offline.

## Update Triggers

- At the start of a task that touches project knowledge, read the relevant wiki documents.
- Update them when decisions, outcomes, implementation status, risks, blockers or verification results change.
- Before the final answer, decide whether the worklog, design, discussion or TODO records need an update.
- Before a commit, pull request or sync, make sure that the wiki changes are part of the change.

## Evidence

- Worklogs keep only core outcomes and essential verification. Commands, test output and other evidence belong in the design, discussion or TODO records.
- The implementation status follows what has landed.
- TODO status changes keep their source and time.
- Discussions keep facts, inferences, open questions and accepted conclusions apart.

## Immutable Rules

- This document is Quillmere's shared explanation and not project content.
- Project-specific rules go into other wiki documents or into the project's rules setting.
- You may ask the wiki panel about this page, but the page is never the target of an update.
`
