/*
 * Seeds the application's stored document with prepared tasks. A task created through the running
 * application serves as the template, so the stored ones have its full shape. The file is
 * rewritten between stop and start, when no process holds the old state in memory, and the
 * restarted application reads it.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Task } from '../../contracts/task.ts';
import { STORE_FILE } from '../../main/store/store.ts';
import type { TestApp } from './app.ts';

const HOUR_MS = 3_600_000;

/**
 * Stores tasks that go round the projects, each an hour older than the one before, and starts the application again.
 * Gives the projects' paths.
 */
export async function storeTasks(app: TestApp, projects: string[], tasks: Partial<Task>[]): Promise<string[]> {
  const template = await app.call('createTask');
  await app.stop();
  const paths = projects.map((name) => join(app.home, name));
  for (const path of paths) mkdirSync(path, { recursive: true });

  const file = join(app.userData, STORE_FILE);
  const document: { settings: object } = JSON.parse(readFileSync(file, 'utf8'));
  const recentWorkspaces = paths.map((path, index) => ({
    name: projects[index],
    path,
    lastOpenedAt: template.createdAt,
  }));
  const stored = tasks.map((fields, index): Task => {
    // The remainder deals the tasks out in turn: with three projects, task 3 goes back to the
    // first. Without projects the path is empty.
    const workspacePath = paths[index % paths.length] ?? '';
    const updatedAt = new Date(Date.now() - (index + 1) * HOUR_MS).toISOString();
    const environment = { ...template.environment, sourceWorkspacePath: workspacePath };
    // `fields` comes last, so a caller can override each default, the id and the time included.
    return { ...template, id: `task-${index}`, status: 'completed', workspacePath, environment, updatedAt, ...fields };
  });
  const settings = { ...document.settings, workspacePath: paths[0], recentWorkspaces };
  writeFileSync(file, JSON.stringify({ ...document, settings, tasks: stored }));
  await app.start();
  return paths;
}
