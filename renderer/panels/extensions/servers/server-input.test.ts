import { expect, test } from 'vitest';
import { emptyMcpServerForm } from '../../../kit/panel-tables/mcp-server-form.ts';
import { serverInput } from './server-input.ts';

test('arguments keep commas and repeats, an emptied folder is cleared, and blank secrets are left alone', () => {
  const form = {
    ...emptyMcpServerForm(),
    argsText: '--bbox=110,30\n-v\n-v',
    environmentText: ' ',
    disabledToolsText: 'a, b',
  };
  expect(serverInput(form)).toMatchObject({
    args: ['--bbox=110,30', '-v', '-v'],
    workingDirectory: '',
    environment: undefined,
    disabledTools: ['a', 'b'],
  });
  expect(serverInput({ ...form, transport: 'streamable-http' }).bearerTokenEnvVar).toBe('');
});
